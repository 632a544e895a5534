import { createHash } from 'node:crypto'
import type { Secrets } from '../rights/secrets'

/** Stands in every database: whose key its secrets are sealed with. */
export const keyMark = 'server.keyMark'

export function markOfKey(secrets: Secrets): string {
  return createHash('sha256').update(secrets.mac('key-mark', '')).digest('base64url')
}
