import { boxModule } from '@/platform/native-modules';
import { asRecord, errorMessage, type JsonRecord } from '@/utils/common/check';

/** What the native part tells of the phone's networks, or only the `error` that kept it from it. Never rejects. */
export async function readNetworks(): Promise<JsonRecord> {
  const box = boxModule();
  if (!box?.detectAndroid16NetworkAnomaly) return { error: 'native_module_unavailable' };
  try {
    return asRecord(await box.detectAndroid16NetworkAnomaly()) ?? { error: 'native_returned_non_object' };
  } catch (error) {
    return { error: errorMessage(error) };
  }
}
