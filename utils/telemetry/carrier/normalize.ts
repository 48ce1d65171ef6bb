/*
 * Filters an untyped answer down to the fields of `CarrierInfo` that have the right type.
 * `toCarrierInfo` runs `pick` over lists of names, one run per type, and `toEntry` does the same
 * for each carrier. Fields that are not named here are dropped, so a new one must be added here as
 * well as to the type.
 */
import { asRecord, isRecord, type JsonRecord } from '@/utils/common/check';
import type { CarrierEntry, CarrierInfo } from './types';

const INFO_TEXTS = [
  'manufacturer',
  'brand',
  'model',
  'systemVersion',
  'networkOperator',
  'simOperator',
  'networkOperatorName',
  'simOperatorName',
  'networkCountryIso',
  'simCountryIso',
  'phoneType',
  'simState',
  'dataNetworkType',
  'carrierSlug',
  'error',
] as const;

const ENTRY_TEXTS = [
  'serviceId',
  'carrierName',
  'mobileCountryCode',
  'mobileNetworkCode',
  'mccMnc',
  'carrierSlug',
  'isoCountryCode',
] as const;

/**
 * An empty text passes, so readers have to treat '' as missing themselves.
 */
const isText = (value: unknown): value is string => typeof value === 'string';
const isNumber = (value: unknown): value is number => typeof value === 'number';
const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean';

/** The named fields that hold a value of the right type. */
function pick<K extends string, T>(source: JsonRecord, names: readonly K[], fits: (value: unknown) => value is T) {
  // What does not fit stays absent instead of undefined, so spreading the result adds no empty
  // keys.
  const picked: Partial<Record<K, T>> = {};
  for (const name of names) {
    const value = source[name];
    if (fits(value)) picked[name] = value;
  }
  return picked;
}

const toEntry = (entry: JsonRecord): CarrierEntry => ({
  ...pick(entry, ENTRY_TEXTS, isText),
  ...pick(entry, ['allowsVOIP'], isBoolean),
});

/** Brings the native part's answer, whatever it is, into the record's form. */
export function toCarrierInfo(answer: unknown, now: number): CarrierInfo {
  const source = asRecord(answer);
  if (!source) return { platform: 'android', queriedAt: now, error: 'native_returned_non_object' };
  const { platform, queriedAt, carriers } = source;
  const radioTypes = asRecord(source['radioTypes']);
  // Spreading false or null adds nothing, so `carriers` and `radioTypes` appear only if the answer
  // has an array or an object there. Radio types keep whatever names they come with: {a: 'LTE', b:
  // 5} leaves {a: 'LTE'}.
  return {
    platform: isText(platform) ? platform : 'android',
    queriedAt: isNumber(queriedAt) ? queriedAt : now,
    ...pick(source, INFO_TEXTS, isText),
    ...pick(source, ['sdkInt', 'carrierCount'], isNumber),
    ...pick(source, ['deprecated'], isBoolean),
    ...(Array.isArray(carriers) && { carriers: carriers.filter(isRecord).map(toEntry) }),
    ...(radioTypes && { radioTypes: pick(radioTypes, Object.keys(radioTypes), isText) as Record<string, string> }),
  };
}
