/*
 * Checks that a text counts as delivered when the server has it together with a later change by
 * others.
 */
import { expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { mergeWithServerNote } from './mergeWithServerNote'

/**
 * Fixed block ids let the merge pair the lines of all versions.
 */
const write = (mine: string, theirs: string) =>
  JSON.stringify({
    type: 'doc',
    content: [mine, theirs].map((text, index) => ({
      type: 'paragraph',
      attrs: { blockId: `blk_${index}` },
      content: [{ type: 'text', text }],
    })),
  })

const join = (own: string, server: string, base: string, sent: string[]) => {
  const note = { id: 'n1', version: 3, title: '', content: server, contentText: '', contentFormat: 'tiptap-json' }
  return mergeWithServerNote({ content: own }, note as Note, { base, sent })
}

it('keeps text that others had changed between a saved text and the next one', () => {
  const sent = write('mine, sent', 'theirs')
  // "an" came from others and is in the base. If the older sent line became the merge base
  // unchanged, "an" would seem typed here and clash with "another".
  const own = write('mine, sent', 'theirs an')
  const server = write('mine, sent', 'theirs another')
  expect(join(own, server, write('mine', 'theirs an'), [sent])?.isDelivered).toBe(true)
})
