/** Public sites that tell a dead network from a backend that cannot be reached. */
export const CONNECTIVITY_SITES = [
  { name: '百度', url: 'https://www.baidu.com' },
  { name: '腾讯', url: 'https://www.qq.com' },
  { name: '谷歌', url: 'https://www.google.com' },
] as const;
