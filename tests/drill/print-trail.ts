/** With `DRILL_LOG` a reader wants the story of a seed that passed, too. Jest keeps the console quiet. */
export function printTrail(seed: number, trail: string): void {
  if (process.env['DRILL_LOG']) process.stdout.write(`seed ${seed} passed\n${trail}\n`);
}
