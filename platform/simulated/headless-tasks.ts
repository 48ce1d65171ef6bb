type HeadlessTask = (data: unknown) => Promise<void>;

const tasks = new Map<string, HeadlessTask>();

export function keepHeadlessTask(name: string, task: HeadlessTask): void {
  tasks.set(name, task);
}

/** Starts background work as the native part does; nothing happens when none is registered. */
export function startHeadlessTask(name: string, data: unknown): void {
  void tasks.get(name)?.(data);
}
