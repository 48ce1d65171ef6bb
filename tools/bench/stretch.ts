/** The longest time for which a timer that is due had to wait while the work went on. */
export async function longestStretch(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = Date.now();
  let isDone = false;
  const tick = () => {
    longest = Math.max(longest, Date.now() - last);
    last = Date.now();
    if (!isDone) setTimeout(tick, 0);
  };
  setTimeout(tick, 0);
  try {
    await work();
  } finally {
    isDone = true;
    tick();
  }
  return longest;
}
