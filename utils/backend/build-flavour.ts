import { appInfo } from '@/platform/app-info';

let uat: boolean | null = null;

export function isUatBuild(): boolean {
  uat ??= appInfo.applicationId()?.endsWith('.uat') ?? false;
  return uat;
}

/** Whether member requests claim to come from mainland China. No build does so now. */
export function isCnSimEnabled(): boolean {
  return false;
}
