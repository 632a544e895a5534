import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

const key = 'sorna-device-id'

/** Names this browser or shell to the server, so that its sessions can be told apart. Without storage, anew each time. */
export function getDeviceId(): string {
  const stored = readLocalStorage(key)
  if (stored) return stored
  const fresh = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
  writeLocalStorage(key, fresh)
  return fresh
}
