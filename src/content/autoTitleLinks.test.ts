/*
 * Checks that titles can be added to links and removed again without loss, with a title whose bar
 * and bracket need escaping.
 */
import { expect, it } from 'vitest'
import { addLinkTitles, removeLinkTitles, replaceLinksWithText } from './autoTitleLinks'

const jam = 'note:0a1b2c3d-1111-4222-8333-444455556666'
const titleOf = () => 'Jam | [1]'

it.each([
  [`cook [[${jam}]], [[${jam}|it]] ![[${jam}]]`, `cook [[${jam}|Jam | [1\\]]], [[${jam}|it]] ![[${jam}]]`],
  [`| a | [[${jam}]] |`, `| a | [[${jam}\\|Jam \\| [1\\]]] |`],
])('adds link titles to %s, and removes them again', (markdown, named) => {
  expect(addLinkTitles(markdown, titleOf)).toBe(named)
  expect(removeLinkTitles(named, titleOf)).toBe(markdown)
  // The renamed text no longer equals the title, so it counts as the link's own and stays.
  expect(removeLinkTitles(named.replace('Jam', 'Plums'), titleOf)).toContain('Plums')
})

it('replaces links in plain text with their text or title', () => {
  expect(replaceLinksWithText(`Source: [[${jam}]], [[${jam}|p. 5]]`, () => 'Jam')).toBe('Source: Jam, p. 5')
})
