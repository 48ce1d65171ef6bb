import { native } from '@/tests/platform/native-modules';
import { apiRoutes, configuredApiHostNames, currentEnv, readNativeRuntimeConfig, versionCheckPath } from '.';

const configure = (rc?: unknown) => void (native.box = { rc });

describe('the native runtime configuration', () => {
  it.each([
    ['a build without it', undefined, { u: '', f: [], b: 'veltrane' }],
    [
      'unusable values',
      { u: 'http://a.test', f: ['https://b.test', 5, 'ftp://c.test'], b: 7, e: '' },
      { u: '', f: ['https://b.test'], b: 'veltrane' },
    ],
    [
      'a fallback list that repeats the base origin',
      { u: 'https://a.test', f: ['https://b.test', 'https://a.test', 'https://b.test'], b: 'other', e: 'uat' },
      { u: 'https://a.test', f: ['https://a.test', 'https://b.test'], b: 'other', e: 'uat' },
    ],
  ])('is read from %s', (_, rc, expected) => {
    configure(rc);
    expect(readNativeRuntimeConfig()).toEqual(expected);
  });

  it('names the hosts of the origins, but neither localhost nor a broken one', () => {
    configure({ u: 'https://a.test:8443', f: ['https://localhost', 'https://', 'https://b.test'] });
    expect(configuredApiHostNames()).toEqual(['a.test', 'b.test']);
  });

  it('keeps an environment that was seen once', () => {
    configure({ e: 'uat' });
    expect(currentEnv()).toBe('uat');
    configure({});
    expect(currentEnv()).toBe('uat');
  });
});

describe('the route table', () => {
  it('is read afresh and answers the empty text for what is no text', () => {
    configure({ r: { u: 5 } });
    expect(Object.keys(apiRoutes)).toHaveLength(21);
    expect(versionCheckPath('android', '1.0')).toBe('?platform=android&version=1.0');
    configure({ r: { u: '/v' } });
    expect(versionCheckPath('android', '1 0', 'a&b')).toBe('/v?platform=android&version=1%200&brand=a%26b');
    expect(versionCheckPath('android', '1', '')).toBe('/v?platform=android&version=1');
  });
});
