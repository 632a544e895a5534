/*
 * Pins down how client, server and release versions are compared, how update states are worded,
 * and which release links and failure reasons count.
 */
import { expect, it } from 'vitest'
import { hasPublishedReleases, removeUnsafeLinks } from '../useLatestRelease'
import { compareServerVersion, formatDesktopUpdateStatus, getReleaseListUrl, isUpgrade } from './versions'

// "0.0.0" matches whatever the client's version is, while an empty version gives no mark at all.
it.each([
  ['1.4.5', 'match'],
  ['0.0.0', 'match'],
  ['1.4.4', 'refresh'],
  ['1.4.6', 'refresh'],
  ['', undefined],
])('marks a server of version "%s" as %s', (version, mark) => {
  expect(compareServerVersion(version, '1.4.5')).toBe(mark)
})

it('offers a release that is newer than client and server', () => {
  const release = { available: true, version: '1.4.6' }
  expect(isUpgrade(release, '1.4.5', '1.4.5')).toBe(true)
  // The client already runs 1.4.6, so nothing is offered, although the server is still on 1.4.5.
  expect(isUpgrade(release, '1.4.6', '1.4.5')).toBe(false)
  expect(isUpgrade({ available: false }, '1.4.5', '1.4.5')).toBe(false)
})

it('describes the state of an update', () => {
  expect(formatDesktopUpdateStatus({ status: 'downloading', percent: 42.26 })).toBe('正在下载 42.3%')
  expect(formatDesktopUpdateStatus({ status: 'downloading' })).toBe('正在下载')
  expect(formatDesktopUpdateStatus({ status: 'error' })).toBe('更新失败：未知错误')
  // The cast gets an unknown status past the type check: it must give an empty text and not throw.
  expect(formatDesktopUpdateStatus({ status: 'odd' as 'error' })).toBe('')
})

it('links only web addresses, and finds the list of all releases', () => {
  const asset = (browserDownloadUrl: string) => ({ name: 'a', size: 1, browserDownloadUrl })
  const release = {
    available: true,
    htmlUrl: 'javascript:alert(1)',
    assets: [asset('file:///a'), asset('https://a/b')],
  }
  // An unsuitable release link becomes undefined, but an unsuitable asset leaves the list
  // altogether.
  expect(removeUnsafeLinks(release)).toEqual({ available: true, htmlUrl: undefined, assets: [asset('https://a/b')] })
  expect(getReleaseListUrl('https://host.example/we/notes/releases/tag/v1')).toBe(
    'https://host.example/we/notes/releases',
  )
  // Without a tag at its end, the address stays as it is.
  expect(getReleaseListUrl('https://host.example/news')).toBe('https://host.example/news')
})

// There are three outcomes: true, false, and undefined for a reason that settles nothing.
it.each([
  ['not_configured', false],
  ['HTTP 404', false],
  ['HTTP 503', true],
  ['timeout', true],
  ['Failed to fetch', undefined],
])('takes "%s" for an answer about releases: %s', (reason, answer) => {
  expect(hasPublishedReleases({ available: false, reason })).toBe(answer)
})
