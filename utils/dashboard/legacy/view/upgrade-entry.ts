/** What is typed into the form that turns a guest's account into a named one. */
export interface UpgradeEntry {
  username: string;
  password: string;
  confirmation: string;
}

export const trimUpgradeEntry = ({ username, password, confirmation }: UpgradeEntry): UpgradeEntry => ({
  username: username.trim(),
  password: password.trim(),
  confirmation: confirmation.trim(),
});

/** The first thing that is wrong with a trimmed entry, or null. */
export function upgradeEntryError({ username, password, confirmation }: UpgradeEntry): string | null {
  if (username === '') return '請輸入帳號';
  if (username.length < 3) return '帳號至少 3 個字元';
  if (username.length > 32) return '帳號最多 32 個字元';
  if (/\W/.test(username)) return '帳號只能包含英文字母、數字及底線';
  if (password === '') return '請輸入密碼';
  if (password.length < 6) return '密碼至少 6 個字元';
  if (confirmation === '') return '請確認密碼';
  return password === confirmation ? null : '兩次密碼不一致';
}
