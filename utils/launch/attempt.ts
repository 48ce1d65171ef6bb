/** Runs one step of the start. The app starts whatever becomes of it, so its failure ends here. */
export async function attempt(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch {
    // The steps are diagnostics and preparations that the next start repeats.
  }
}
