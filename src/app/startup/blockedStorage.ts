import { t } from '@/i18n'
import { getAppPath, matchPublicRoute, matchShareRoute } from '@/shell/paths'

/** Kept in memory: the entries are its own members, as in the browser's storages. */
class MemoryStorage implements Storage {
  [name: string]: unknown

  get length(): number {
    return Object.keys(this).length
  }

  key(index: number): string | null {
    return Object.keys(this)[index] ?? null
  }

  getItem(key: string): string | null {
    return Object.hasOwn(this, key) ? (this[key] as string) : null
  }

  setItem(key: string, value: string): void {
    this[key] = String(value)
  }

  removeItem(key: string): void {
    delete this[key]
  }

  clear(): void {
    for (const key of Object.keys(this)) delete this[key]
  }
}

/**
 * Browsers that block all cookies also block the storage of the page. Shared notes can be read without it, but no
 * unsent text could be kept: then the splash screen says why the application doesn't start. Returns whether it may.
 */
export function checkStorage(): boolean {
  if (isStorageAvailable()) return true
  if (matchPublicRoute(getAppPath()).matched || matchShareRoute(location.pathname)?.kind === 'note') {
    for (const name of ['localStorage', 'sessionStorage']) {
      Object.defineProperty(window, name, { value: new MemoryStorage(), configurable: true })
    }
    return true
  }
  clearTimeout(window.__SORNA_BOOT_TIMER__)
  document.querySelector('.app-boot-spinner')?.remove()
  const reason = document.querySelector('.app-boot-subtitle')
  if (reason) reason.textContent = t('app.storageBlocked')
  return false
}

function isStorageAvailable(): boolean {
  try {
    return window.localStorage !== null && window.sessionStorage !== null
  } catch {
    return false
  }
}
