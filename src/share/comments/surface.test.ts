/*
 * Checks that offsets in the stored text and positions in a rich-text document convert into each
 * other when a link shows a longer title than the stored one.
 */
import { expect, it } from 'vitest'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import type { MountedEditor } from '@/editor/focusedEditor'
import { recordStoredNodes } from '@/editor/linkTitles/storedForm'
import { positionsOf, readEditorSurface, textOffsetOf } from './surface'

it('counts links by their stored text, not by the current titles of their notes', () => {
  const schema = getInlineImageSchema()
  const link = (text: string) => schema.text(text, [schema.mark('link', { href: 'note:1' })])
  const shown = recordStoredNodes(link('Plan of 2027'), [link('Plan')])
  const doc = schema.node(
    'doc',
    null,
    schema.node('paragraph', null, [schema.text('See '), shown, schema.text(' now')]),
  )
  const surface = readEditorSurface({ kind: 'tiptap', noteId: 'n', view: { state: { doc } } } as MountedEditor)
  expect(surface.text).toBe('See Plan now')
  const passages = [
    ['Plan', 'Plan of 2027'],
    ['See Plan now', 'See Plan of 2027 now'],
    ['now', 'now'],
  ] as const
  for (const [stored, words] of passages) {
    const start = surface.text.indexOf(stored)
    const end = start + stored.length
    // For the link alone, offsets 4 to 8 become positions 5 to 17: its 4 stored characters take up
    // 12 in the document.
    const { from, to } = positionsOf(surface, { start, end, exact: true })
    expect(doc.textBetween(from, to)).toBe(words)
    // Position 17 is also where the text after the link begins, at offset 8, so the link's end
    // maps back unchanged.
    expect([textOffsetOf(surface, from), textOffsetOf(surface, to)]).toEqual([start, end])
  }
})
