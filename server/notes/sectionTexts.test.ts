/*
 * Splits small notes in both formats with `splitText` and compares the remaining source, the new
 * notes and the ids of moved blocks. New ids are numbered in the order in which chapters get them,
 * so `idOf(1)` is the first chapter. The function only computes texts, so no server or database is
 * needed.
 */
import { expect, it } from 'vitest'
import type { RichTextNode } from '@/content/formats'
import { splitText } from './sectionTexts'

const id = '11111111-1111-4111-8111-111111111111'
const idOf = (number: number) => `22222222-2222-4222-8222-${String(number).padStart(12, '0')}`

/**
 * `more` overrides the default choice, which splits at level 1 and keeps the preamble.
 */
function split(content: string, contentFormat: 'markdown' | 'tiptap-json', sectionIndexes: number[], more = {}) {
  let count = 0
  const choice = { level: 1 as const, sectionIndexes, preservePreamble: true, untitled: String, ...more }
  return splitText({ id, content, contentFormat }, choice, () => idOf(++count))
}

const headId = 'blk_33333333-3333-4333-8333-333333333333'

it('keeps links, footnotes and a table of contents of a Markdown note working', () => {
  const text = `Intro
- [One](#one)
- [Two](#two)

# One ^${headId}

First[^a], a [site][home] and [[note:${id}#blk:blk_inside]].

# Two

Second ^blk_inside

# Three

Third[^b] [[note:${id}#blk:${headId}|one]]

[^a]: Note a, see [home]
    and more
[^b]: Note b
[home]: https://example.org
[unused]: https://example.com`
  const result = split(text, 'markdown', [0, 2])
  // The link to "One" now leads to the new note, while "#two" still points within the source. The
  // definitions lay in the last section and left with it, as the source uses none.
  expect(result?.source).toBe(`Intro
- [One](note:${idOf(1)})
- [Two](#two)

- [[note:${idOf(1)}|One]]

# Two

Second ^blk_inside

- [[note:${idOf(2)}|Three]]`)
  // Note a and `home` move to the chapter that uses them, and the unused definition stays where it
  // was, in the last section.
  expect(result?.chapters.map(({ title, content }) => [title, content])).toEqual([
    [
      'One',
      `First[^a], a [site][home] and [[note:${id}#blk:blk_inside]].

[^a]: Note a, see [home]
    and more

[home]: https://example.org`,
    ],
    ['Three', `Third[^b] [[note:${idOf(1)}|one]]\n\n[^b]: Note b\n\n[unused]: https://example.com`],
  ])
  // Only Two is retained; `blk_inside` belongs to it and so hasn't moved.
  expect([result?.retainedSectionCount, [...(result?.movedBlocks ?? [])]]).toEqual([1, [headId]])
})

it('leaves a list of links if all sections become notes, and drops the text before them on request', () => {
  const result = split('Intro\n# A\n1\n# B\n2', 'markdown', [0, 1], { preservePreamble: false })
  expect(result?.source).toBe(`- [[note:${idOf(1)}|A]]\n- [[note:${idOf(2)}|B]]`)
  // Section 5 doesn't exist, and a note with a single section can't be split.
  expect(split('# A\n# B', 'markdown', [0, 5])).toBeNull()
  expect(split('# A', 'markdown', [0])).toBeNull()
})

it('gives each new rich-text note the footnotes that it uses, and keeps block ids', () => {
  const heading = (text: string) => ({ type: 'heading', attrs: { level: 1 }, content: [{ type: 'text', text }] })
  const reference = (identifier: string) => ({ type: 'footnoteReference', attrs: { identifier } })
  const paragraph = (blockId: string, ...content: RichTextNode[]) => ({
    type: 'paragraph',
    attrs: { blockId },
    content,
  })
  const note = (identifier: string) => ({ type: 'footnoteDefinition', attrs: { identifier, content: identifier } })
  const nodes = [heading('A'), paragraph('blk_a', reference('1')), heading('B'), paragraph('blk_b', reference('2'))]
  const document = JSON.stringify({ type: 'doc', content: [...nodes, note('1'), note('2'), heading('C')] })
  const result = split(document, 'tiptap-json', [0, 1, 2])
  const contents = result?.chapters.map(({ content }) => JSON.parse(content).content)
  // Both definitions follow heading B, so note 1 must move to A. C has nothing after its heading
  // and gets an empty paragraph.
  expect(contents).toEqual([[nodes[1], note('1')], [nodes[3], note('2')], [{ type: 'paragraph' }]])
  const [list, ...others] = JSON.parse(result?.source ?? '').content
  expect([list.type, list.content.length, others]).toEqual(['bulletList', 3, []])
  expect([...(result?.movedBlocks ?? [])]).toEqual(['blk_a', 'blk_b'])
})
