import { DynamicOrigins, type PublishedPlaintextHandler, type RefreshTrigger } from './dynamic-origins';

export { DYNAMIC_API_DOMAIN_CONFIG } from './config';
export { mostVoted } from './vote';

const dynamicOrigins = new DynamicOrigins();

export const armDynamicApiDomain = (): Promise<void> => dynamicOrigins.arm();

export const hydrateDynamicApiOrigins = (): Promise<void> => dynamicOrigins.hydrate();

export function refreshDynamicApiOrigins(
  trigger: RefreshTrigger,
  options?: { force?: boolean },
): Promise<void> | undefined {
  return dynamicOrigins.refresh(trigger, options);
}

/** Installs the one receiver of the published texts, which also carry the official web sites. */
export function setPublishedPlaintextHandler(handler: PublishedPlaintextHandler): void {
  dynamicOrigins.setPlaintextHandler(handler);
}
