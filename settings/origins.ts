/**
 * Where the service publishes its current API origins and web sites: one enciphered text on
 * independent mirrors, so that a network has to block all of them.
 */
const OBJECT = 'veltrane-origins.txt';

const mirrors = (bucket: string, branch: string): readonly string[] => [
  `https://${bucket}.objects-one.test/${OBJECT}`,
  `https://${bucket}.objects-two.test/${OBJECT}`,
  `https://code.veltrane.test/api/v4/projects/417/repository/files/${OBJECT}/raw?ref=${branch}`,
];

export const ORIGIN_MIRRORS = {
  production: mirrors('veltrane-public', 'master'),
  uat: mirrors('veltrane-public-uat', 'uat'),
} as const;

/** AES-128 key and initialisation vector of the published text: the characters themselves are the 16 bytes. */
export const ORIGIN_PAYLOAD_KEY = '6b1f9e04c7a35d28';
export const ORIGIN_PAYLOAD_IV = 'e2740ac98d5b163f';
