/** Whether what is typed now goes into a field. */
export const isFieldFocused = (): boolean => document.activeElement instanceof HTMLInputElement;
