import { createHash } from 'node:crypto'
import type { Secrets } from '../rights/secrets'

/** Stands in every database: whose key its secrets are sealed with. */
export const keyFingerprintSetting = 'server.keyMark'

export function keyFingerprint(secrets: Secrets): string {
  return createHash('sha256').update(secrets.mac('key-mark', '')).digest('base64url')
}
