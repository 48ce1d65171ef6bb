import { logApp } from '@/utils/logger';
import { compactRecordFragmentConfig, parseRecordFragmentConfig } from './record-fragment';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

test('record fragments are refused for Reality, with a count', () => {
  const compact = (record: object) => compactRecordFragmentConfig(parseRecordFragmentConfig(record));
  expect(compact({ enabled: true, applyToVlessFb: true, applyToAnyTLS: true })).toEqual({
    anytls: true,
    vlessFb: true,
  });
  expect(compact({ enabled: 'true', applyToAnyTLS: true })).toBeUndefined();
  expect(logApp).not.toHaveBeenCalled();
  compact({ enabled: true, applyToReality: true });
  expect(compact({ enabled: true, applyToReality: true, nodeId: 7 })).toBeUndefined();
  expect(logApp).toHaveBeenLastCalledWith(
    'warn',
    expect.any(String),
    expect.objectContaining({ fireCount: 2, nodeId: 7 }),
  );
});
