type HeadlessTask = (data: unknown) => Promise<void>;

const tasks = new Map<string, HeadlessTask>();

export function keepHeadlessTask(name: string, task: HeadlessTask): void {
  tasks.set(name, task);
}

/** Starts background work as the native part does; null when none is registered. */
export function runHeadlessTask(name: string, data: unknown): Promise<void> | null {
  return tasks.get(name)?.(data) ?? null;
}
