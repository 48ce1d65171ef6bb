/** The one step that every text of the backend passes on its way to the screen. Texts are shown as they come. */
export const displayBoText: (text: string, via: string, denyReason?: string | null) => string = (text) => text;

/** What to tell a member whom the server has disconnected. */
export function heartbeatDisconnectDisplayText(
  order: { message?: string | null; errorCode?: string | null },
  via: string,
): string {
  const { message, errorCode } = order;
  if (message != null) return displayBoText(message, via, errorCode);
  return errorCode === 'QUOTA_EXCEEDED' ? '請續費或輸入兌換碼獲得高速連線' : '連線已被伺服器終止';
}
