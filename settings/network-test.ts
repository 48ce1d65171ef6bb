/** The public sites that the network test asks, in the order in which it shows them. */
export const NETWORK_TEST_HOSTS: readonly string[] = [
  'www.google.com',
  'www.youtube.com',
  'x.com',
  'github.com',
  'www.reddit.com',
  'redirector.googlevideo.com',
  'redirector.gvt1.com',
  'i.ytimg.com',
  'youtubei.googleapis.com',
];
