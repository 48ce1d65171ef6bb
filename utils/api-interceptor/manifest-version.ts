import type { HttpReply } from '@/platform/http';
import { asTrimmedText } from '@/utils/common/check';

let lastVersion: string | null = null;

/** The schema version of the node manifest that the backend announced last. */
export function getLastManifestSchemaVersion(): string | null {
  return lastVersion;
}

export function noteManifestSchemaVersion(reply: HttpReply): void {
  lastVersion = asTrimmedText(reply.header('x-manifest-schema-version')) ?? lastVersion;
}
