import { isNativeApp } from '@/platform/nativeApp'
import { openSecureStorage } from '@/platform/secureStorage'

/* Deletes the server profiles of earlier versions, which included passwords. */

interface Options {
  isNativePlatform?(): boolean
  removeSecureItem?(key: string): Promise<unknown>
}

const indexKey = 'sorna-profile-credential-index-v1'
const listKeys = [
  'sorna-server-profiles-v2',
  'sorna-active-server-profile-v2',
  'sorna-server-profiles-v1',
  'sorna-active-server-profile-v1',
  'sorna-cloud-login-records-v1',
]

/** Never throws. What can't be removed is tried again at the next start. */
export async function removedServerProfileCleanup({
  isNativePlatform = isNativeApp,
  removeSecureItem = async (key) => (await openSecureStorage()).remove(key),
}: Options = {}): Promise<void> {
  let isComplete = true
  for (const id of isNativePlatform() ? readIndex() : []) {
    try {
      await removeSecureItem(`serverAccount.${id}.v1`)
    } catch (error) {
      isComplete = false
      console.warn('[removedServerProfileCleanup] 删除旧服务器凭据失败:', error)
    }
  }
  try {
    for (const key of listKeys) localStorage.removeItem(key)
    if (isComplete) localStorage.removeItem(indexKey)
    sessionStorage.removeItem('sorna-pending-profile-reauth-v1')
  } catch {
    // Storage is blocked, so there is nothing to remove.
  }
}

function readIndex(): string[] {
  try {
    const ids: unknown = JSON.parse(localStorage.getItem(indexKey) ?? '[]')
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string' && id !== '') : []
  } catch {
    return []
  }
}
