import { createHash } from 'node:crypto'
import type { Secrets } from '../rights/secrets'

/** Identifies the key that encrypted the database's secrets. Stored in each database. */
export const keyFingerprintSetting = 'server.keyMark'

export function keyFingerprint(secrets: Secrets): string {
  return createHash('sha256').update(secrets.mac('key-mark', '')).digest('base64url')
}
