/*
 * Fills the module-wide record step by step: an empty text or NaN leaves the earlier value
 * standing, and a record holding only its time reads as null.
 */
import { getExitSnapshot, recordExitSnapshot, resetExitSnapshot } from './exit-snapshot';

test('the record fills up field by field and ignores what is invalid', () => {
  recordExitSnapshot({ exitIp: '', nodeId: Number.NaN });
  expect(getExitSnapshot()).toBeNull();
  recordExitSnapshot({ exitIp: '203.0.113.9' });
  recordExitSnapshot({ nodeId: 7, exitIp: '' });
  expect(getExitSnapshot()).toEqual({ exitIp: '203.0.113.9', nodeId: 7, capturedAtMs: expect.any(Number) });
  resetExitSnapshot();
  expect(getExitSnapshot()).toBeNull();
});
