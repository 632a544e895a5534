/*
 * Runs the cleanup twice on the same index, with a removal that at first fails for one account.
 */
import { expect, it, vi } from 'vitest'
import { removedServerProfileCleanup } from './removedServerProfileCleanup'

it('deletes the passwords of server profiles, and retries failures', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  localStorage.setItem('sorna-profile-credential-index-v1', JSON.stringify(['a', '', 7, 'b']))
  localStorage.setItem('sorna-server-profiles-v2', '[]')
  const removed: string[] = []
  let isStuck = true
  const clean = () =>
    removedServerProfileCleanup({
      isNativePlatform: () => true,
      async removeSecureItem(key) {
        if (isStuck && key === 'serverAccount.a.v1') throw new Error('stuck')
        removed.push(key)
      },
    })
  await clean()
  // '' and 7 are no ids and are skipped. The index stays because 'a' failed.
  expect([removed, Object.keys(localStorage)]).toEqual([['serverAccount.b.v1'], ['sorna-profile-credential-index-v1']])
  expect(warned).toHaveBeenCalledTimes(1)
  isStuck = false
  await clean()
  // The second run repeats the whole index, so the removals are b, a, b.
  expect([removed.length, localStorage.length]).toEqual([3, 0])
})
