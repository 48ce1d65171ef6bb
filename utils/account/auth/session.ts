/** One sign-in, from its beginning to its end. Work that takes its time asks afterwards whether it is over. */
export class Session {
  /** True from the moment when nothing can keep it any more. */
  isOver = false;
  private ending: Promise<void> = Promise.resolve();

  /** A session ends once: the first caller's work does it, and the others wait for that. */
  end(work: () => Promise<void>): Promise<void> {
    if (!this.isOver) {
      this.isOver = true;
      this.ending = work();
    }
    return this.ending;
  }
}
