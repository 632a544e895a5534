/*
 * Checks how notes are divided at headings: which level is chosen, how Markdown is cut by offsets
 * and rich text by top-level nodes, and how titles are cleaned.
 */
import { expect, it } from 'vitest'
import { cleanSectionHeadingTitle, detectSectionLevel, scanMarkdownSections, scanSections } from './headingSections'

// The level that first reaches two headings wins, not the higher one. In the first case the second
// `##` comes before the second `#`, so the result is 2.
it.each([
  ['the first level with two headings', '# A\n## B\n## C\n# D', 2],
  ['two chapters', '# A\ntext\n# B', 1],
  ['one heading of each', '# A\n## B', null],
  ['headings in code', '# A\n````\n```\n# B\n````\n', null],
  ['an unclosed fence', '# A\n~~~\n# B', null],
  ['no blank after the number signs, or four before them', '# A\n#B\n    # C', null],
  ['up to three blanks before the number signs', '   # A\n # B', 1],
])('detects the level at which a note can be split: %s', (_, text, level) => {
  expect(detectSectionLevel(text, 'markdown')).toBe(level)
})

it('splits Markdown at headings of one level, and keeps others in the content', () => {
  // Packs the edge cases into one text: a block marker, blank lines below a heading, a higher
  // heading within a section, a title that is only an image, a Windows line end, and a last
  // section without text.
  const text = 'Intro\n\n# Top\n## One ^blk_aaaaaa\n\n\n  first\n# Between\n### deep\n\n## ![](x.png)\r\n## Last'
  const { preamble, sections } = scanMarkdownSections(text, 2)
  expect(preamble).toBe('Intro\n\n# Top')
  expect(sections.map(({ title, content }) => [title, content])).toEqual([
    ['One', '  first\n# Between\n### deep'],
    ['第 2 节', ''],
    ['Last', ''],
  ])
  // The source ranges must join without gaps or overlaps, so together they give back everything
  // from the first split heading on.
  expect(sections.map(({ sourceStart, sourceEnd }) => text.slice(sourceStart, sourceEnd)).join('')).toBe(
    text.slice(text.indexOf('## One')),
  )
})

it.each([
  ['**Bold** and [a link](https://x.y) ##', 'Bold and a link'],
  ['`snake_case` and _stress_  ^blk_123456', 'snake_case and stress'],
  ['![](a.png)', ''],
])('removes formatting from the title "%s"', (heading, title) => {
  expect(cleanSectionHeadingTitle(heading)).toBe(title)
})

it('splits rich text only at top-level headings', () => {
  const heading = (text: string, level = 1) => ({
    type: 'heading',
    attrs: { level },
    content: [{ type: 'text', text }],
  })
  const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
  const quote = { type: 'blockquote', content: [heading('Quoted')] }
  // Only `One` and ` Two` are top-level headings of level 1. The quoted heading is nested and
  // `Deep` has level 3, so both stay in the content of `One`.
  const content = [paragraph('Intro'), heading('One'), quote, heading('Deep', 3), heading(' Two ^blk_123456')]
  const text = JSON.stringify({ type: 'doc', content })
  const { preamble, sections } = scanSections(text, 'tiptap-json', 1)
  expect(JSON.parse(preamble).content).toEqual([paragraph('Intro')])
  expect(sections.map(({ title }) => title)).toEqual(['One', 'Two'])
  expect(JSON.parse(sections[0]?.content ?? '').content).toEqual([quote, heading('Deep', 3)])
  expect(detectSectionLevel(text, 'tiptap-json')).toBe(1)
  // Text that isn't JSON gives no sections instead of an error, but its length is still reported.
  expect(scanSections('broken', 'tiptap-json', 1)).toMatchObject({ sections: [], preamble: '', sourceCharacters: 6 })
})
