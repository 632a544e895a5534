/*
 * Checks the link texts made for other programs and the `inline` parameter of URLs, using fixed
 * inputs and no mocks.
 */
import { expect, it } from 'vitest'
import { buildFileLinkText, buildImageLinkText, isDisplayableImage, withInlineParam } from './links'

// The parameter has to come before the fragment, since browsers don't send the part after `#` to
// the server.
it.each([
  ['a.pdf#p', 'a.pdf?inline=1#p'],
  ['a.pdf?x=1', 'a.pdf?x=1&inline=1'],
  ['a.pdf?inline=1', 'a.pdf?inline=1'],
  ['blob:http://x/1', 'blob:http://x/1'],
  ['data:text/plain,a', 'data:text/plain,a'],
])('asks for %s inline', (url, expected) => {
  expect(withInlineParam(url)).toBe(expected)
})

it('creates links for use in other programs', () => {
  expect(buildImageLinkText('markdown', 'u', 'a[1].png')).toBe('![a\\[1\\].png](u)')
  // The name is trimmed first and then escaped, so its outer spaces vanish and its quotes survive
  // as entities.
  expect(buildImageLinkText('html', 'u?a&b', ' "x" ')).toBe('<img src="u?a&amp;b" alt="&quot;x&quot;" />')
  expect(buildImageLinkText('markdown', 'u', ' ')).toBe('![image](u)')
  expect(buildFileLinkText('markdown', 'u', 'a[1].pdf')).toBe('[a\\[1\\].pdf](u)')
  expect(['image/jpeg', 'image/svg+xml', 'image/tiff', 'image/x-emf'].map(isDisplayableImage)).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(buildFileLinkText('html', 'u?a&b', '"x"')).toBe('<a href="u?a&amp;b">&quot;x&quot;</a>')
})
