/*
 * Tests the path helpers with explicit addresses instead of the page's own, so one run covers both
 * web and local file pages. Where a case table is used, the address or path is also the assertion
 * message, which shows the failing case.
 */
import { expect, it } from 'vitest'
import { buildAppPathUrl, getAppPath, matchPublicRoute, matchShareRoute } from './paths'

const file = 'file:///app/index.html'

it('reads the path of a URL, also of a local file', () => {
  // The query value is decoded once and then resolved as a URL: `notes/../public` gets a leading
  // slash and becomes `/public`, while `%20` stays encoded and `?x=1` is dropped.
  const cases = [
    ['https://notes.example/share/a?x=1#y', '/share/a'],
    [file, '/'],
    [`${file}?sornaAppPath=`, '/'],
    [`${file}?sornaAppPath=notes/../public`, '/public'],
    [`${file}?sornaAppPath=${encodeURIComponent('/public/a%20b?x=1')}`, '/public/a%20b'],
  ]
  for (const [address, path] of cases) expect(getAppPath(address), address).toBe(path)
})

it('builds the URL of a path', () => {
  expect(buildAppPathUrl(' public ', 'https://notes.example/x')).toBe('/public')
  expect(buildAppPathUrl('/public/a', `${file}#top`)).toBe(`${file}?sornaAppPath=%2Fpublic%2Fa`)
  // The root path removes the parameter instead of storing `/`.
  expect(buildAppPathUrl('/', `${file}?sornaAppPath=%2Fpublic#top`)).toBe(file)
})

it('recognizes public pages and share links', () => {
  expect(matchPublicRoute('/public')).toEqual({ matched: true })
  expect(matchPublicRoute('/public/')).toEqual({ matched: true })
  expect(matchPublicRoute('/public/a%20b/')).toEqual({ matched: true, token: 'a b' })
  // The last escape is incomplete, so decoding throws and the raw segment is returned.
  expect(matchPublicRoute('/public/%E0%A4%A')).toEqual({ matched: true, token: '%E0%A4%A' })
  for (const path of ['/publication', '/public/a/b', '/']) expect(matchPublicRoute(path).matched, path).toBe(false)

  expect(matchShareRoute('/share/abc_-1')).toEqual({ kind: 'note', token: 'abc_-1' })
  expect(matchShareRoute('/notebook-share/t1')).toEqual({ kind: 'notebook', token: 't1' })
  for (const path of ['/share/abc/x', '/share/', '/shared/a']) expect(matchShareRoute(path), path).toBeNull()
})
