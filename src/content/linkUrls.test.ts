/*
 * Checks which values `isAllowedLinkHref` accepts.
 */
import { expect, test } from 'vitest'
import { isAllowedLinkHref } from './linkUrls'

test('allows only known schemes and paths of this site', () => {
  for (const href of ['HTTPS://a.b', 'mailto:a@b.c', 'note:x#blk:blk_1', ' /api/attachments/1', '../x', '#top']) {
    expect(isAllowedLinkHref(href)).toBe(true)
  }
  // The second value fails for its control character, `a.b` because it has neither a scheme nor a
  // path prefix.
  for (const href of ['JAVASCRIPT:x', 'java\nscript:x', 'data:text/html,x', 'file:///x', 'a.b', '', ' ', null]) {
    expect(isAllowedLinkHref(href)).toBe(false)
  }
  // The slash makes it 2049 characters, one above the limit.
  expect(isAllowedLinkHref(`/${'a'.repeat(2048)}`)).toBe(false)
})
