const key = 'sorna-device-id'

/** Names this browser or shell to the server, so that its sessions can be told apart. Without storage, anew each time. */
export function getDeviceId(): string {
  const fresh = `dev_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
  try {
    const stored = localStorage.getItem(key)
    if (stored) return stored
    localStorage.setItem(key, fresh)
  } catch {
    // storage is closed
  }
  return fresh
}
