import { formatAggregateSummary, SingboxBatchAggregator } from './aggregate';
import { classifyText, type AggregateGroup } from './classify';
import { levelOf, withoutColours } from './level';
import { linesOf, type LineFilter } from './line-filter';
import { isGraveAt, routineGroupAt } from './routine-lines';

/** Leaves the telling lines of the engine's own log, and counts of the routine ones. */
export class StderrFilter implements LineFilter {
  private readonly routine = new SingboxBatchAggregator();

  read(lines: string): string[] {
    const now = Date.now();
    const plain = lines.includes('\u001b') ? withoutColours(lines) : lines;
    const kept: string[] = [];
    let from = 0;
    for (const line of linesOf(lines)) {
      const newline = plain.indexOf('\n', from);
      const to = newline < 0 ? plain.length : newline;
      const group = routineGroupAt(plain, from);
      let left: string | null;
      if (group) left = this.count(group, line, now);
      else if (isGraveAt(plain, from)) left = line;
      else left = this.judge(line, plain.slice(from, to), now);
      if (left !== null) kept.push(left);
      from = to + 1;
    }
    return kept;
  }

  finish(): string[] {
    return this.routine.flushAll().map(formatAggregateSummary);
  }

  private judge(line: string, plain: string, now: number): string | null {
    const text = withoutColours(plain).toLowerCase();
    const level = levelOf(text);
    if (level === null) return line.trim() === '' ? null : line;
    const is = classifyText(level, text);
    if (is.kind === 'aggregate') return this.count(is.aggregateGroup, line, now);
    return is.kind === 'keep' ? line : null;
  }

  private count(group: AggregateGroup, line: string, now: number): string | null {
    const summary = this.routine.ingest(group, line, now);
    return summary && formatAggregateSummary(summary);
  }
}
