import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

const key = 'sorna-device-id'

/** Identifies this browser or shell in the list of sessions. Changes each time if storage is blocked. */
export function getDeviceId(): string {
  const stored = readLocalStorage(key)
  if (stored) return stored
  const fresh = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
  writeLocalStorage(key, fresh)
  return fresh
}
