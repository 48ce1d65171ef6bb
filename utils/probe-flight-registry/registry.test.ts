import { systemClock } from '@/utils/common/clock';
import { createProbeFlightRegistry } from './registry';

let now = 0;
const registry = () => createProbeFlightRegistry({ ...systemClock, now: () => now });

beforeEach(() => {
  now = 1_000_000;
});

test.each([
  ['https://Www.Example.com:443/path', { host: 'www.example.com', ip: null }, true],
  ['www.example.com', { host: 'EXAMPLE.com', ip: null }, true],
  ['example.com:443', { host: 'cdn.example.com', ip: null }, true],
  ['example.com', { host: 'badexample.com', ip: null }, false],
  ['198.51.100.7', { host: null, ip: '198.51.100.7' }, true],
  ['198.51.100.7', { host: '198.51.100.7', ip: null }, false],
  ['https://', { host: '', ip: '' }, false],
])('a probe of %s and traffic to %j belong together: %s', (target, traffic, belongs) => {
  const { registerProbeFlight, matchActiveProbe } = registry();
  registerProbeFlight('probe', target);
  expect(matchActiveProbe(traffic)).toBe(belongs ? 'probe' : null);
});

test('the newest live flight answers; open ones live 60 s, completed ones 10 s more', () => {
  const { registerProbeFlight, completeProbeFlight, matchActiveProbe } = registry();
  const match = () => matchActiveProbe({ host: 'example.com', ip: null });
  registerProbeFlight('older', 'example.com');
  now += 1;
  registerProbeFlight('newer', 'example.com');
  expect(match()).toBe('newer');
  completeProbeFlight('newer');
  now += 10_000;
  expect(match()).toBe('newer');
  now += 1;
  expect(match()).toBe('older');
  now += 49_998;
  expect(match()).toBe('older');
  now += 1;
  expect(match()).toBeNull();
});

test('of two open flights with one name the older is completed, and at most 64 are kept', () => {
  const { registerProbeFlight, completeProbeFlight, matchActiveProbe } = registry();
  registerProbeFlight('twin', 'first.example');
  registerProbeFlight('twin', 'second.example');
  completeProbeFlight('twin');
  now += 10_001;
  expect(matchActiveProbe({ host: 'first.example', ip: null })).toBeNull();
  expect(matchActiveProbe({ host: 'second.example', ip: null })).toBe('twin');
  for (let count = 0; count < 64; count++) registerProbeFlight('other', 'other.example');
  expect(matchActiveProbe({ host: 'second.example', ip: null })).toBeNull();
});
