/*
 * Checks the version comparison and the choice of notice with plain data. `news` reduces a result
 * to its kind, or undefined when there is no notice, so the cases compare one word.
 */
import { expect, it } from 'vitest'
import type { ServerVersionInfo } from '@/api/records'
import { compareVersions } from '@/lib/compareVersions'
import { findVersionNotice, getDismissalKey } from './serverVersion'

it('compares versions by their numbers', () => {
  const pairs = [
    ['1.4.5', '1.4.5-beta', 0],
    ['1.4.5', '1.4.5-1', -1],
    ['1.10', '1.9.9', 1],
    ['2', '1.9', 1],
  ] as const
  // Only the sign of the order counts: 1.10 beats 1.9.9 because 10 > 9 as numbers.
  for (const [a, b, order] of pairs) expect(compareVersions(a, b)).toBe(order)
})

it('offers what is newer, once for each build', () => {
  const page = { version: '1.4.5', bundleId: 'index-a.js', isAndroidApp: false }
  const app = { ...page, isAndroidApp: true }
  const news = (server: Partial<ServerVersionInfo>, dismissed = '', at = page) =>
    findVersionNotice(server as ServerVersionInfo, at, dismissed)?.kind
  // Same, older, `0.0.0` and absent server versions give no notice.
  for (const appVersion of ['1.4.5', '1.4.4', '0.0.0', undefined]) expect(news({ appVersion })).toBeUndefined()

  const newer = { appVersion: '1.5.0', frontendBuildId: 'index-b.js' }
  expect(news(newer)).toBe('newer')
  expect(news(newer, getDismissalKey(newer, page))).toBeUndefined()
  expect(news({ ...newer, frontendBuildId: 'index-c.js' }, getDismissalKey(newer, page))).toBe('newer')
  // Without a build id the key is the bare version, so '1.5.0' dismisses it.
  expect(news({ appVersion: '1.5.0' }, '1.5.0')).toBeUndefined()

  const strict = { appVersion: '1.5.0', minClientVersion: '1.5.0' }
  // A dismissal does not hide `too-old`, and a browser page ignores the minimum version.
  expect([news(strict, '1.5.0', app), news(strict)]).toEqual(['too-old', 'newer'])
})
