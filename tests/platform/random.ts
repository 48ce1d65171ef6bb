/*
 * Draws on Node's crypto and returns bytes as a plain Uint8Array, not a Buffer.
 */
import { randomBytes as nodeBytes, randomUUID } from 'node:crypto';

export const randomBytes = (length: number): Uint8Array => new Uint8Array(nodeBytes(length));
export const randomUuid = (): string => randomUUID();
