/*
 * Sorts the engine's lines with a cheap look first, and puts to the full rules only those that are
 * neither routine nor grave. Kept lines stay as they came, colours included, while routine ones go
 * to an aggregator that now and then returns a summary. `finish` must come last, as it flushes the
 * counts still open.
 */
import { formatAggregateSummary, SingboxBatchAggregator } from './aggregate';
import { classifyText, type AggregateGroup } from './classify';
import { levelOf, withoutColours } from './level';
import { linesOf, type LineFilter } from './line-filter';
import { isGraveAt, routineGroupAt } from './routine-lines';

/** Leaves the telling lines of the engine's own log, and counts of the routine ones. */
export class StderrFilter implements LineFilter {
  private readonly kept: string[] = [];
  private readonly routine = new SingboxBatchAggregator();

  read(lines: string): void {
    const now = Date.now();
    const plain = lines.includes('\u001b') ? withoutColours(lines) : lines;
    // Walks through `plain` in step with the loop over `lines`, which holds because removing
    // colours leaves the line ends in place.
    let from = 0;
    for (const line of linesOf(lines)) {
      const newline = plain.indexOf('\n', from);
      const to = newline < 0 ? plain.length : newline;
      const group = routineGroupAt(plain, from);
      if (group) this.count(group, line, now);
      else if (isGraveAt(plain, from)) this.kept.push(line);
      else this.judge(line, plain.slice(from, to), now);
      from = to + 1;
    }
  }

  finish(): string {
    const summaries = this.routine.flushAll().map(formatAggregateSummary);
    return [...this.kept, ...summaries].join('\n');
  }

  private judge(line: string, plain: string, now: number): void {
    const text = withoutColours(plain).toLowerCase();
    const level = levelOf(text);
    // A line without a level is not classified; it is kept unless blank.
    const is = level === null ? null : classifyText(level, text);
    if (is?.kind === 'aggregate') this.count(is.aggregateGroup, line, now);
    else if (is?.kind === 'keep' || (is === null && line.trim() !== '')) this.kept.push(line);
  }

  private count(group: AggregateGroup, line: string, now: number): void {
    const summary = this.routine.ingest(group, line, now);
    if (summary) this.kept.push(formatAggregateSummary(summary));
  }
}
