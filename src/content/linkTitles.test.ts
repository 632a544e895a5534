/*
 * Runs `withLinkTitles` in export mode on four note links and compares the plain text, with
 * `resolveNoteLink` mocked so that every link finds the note but only one block still exists.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import type { RichTextDocument } from './formats'
import { withLinkTitles } from './linkTitles'
import { richTextToPlainText } from './noteBlocks'
import { noteLinkHref, noteLinkLabel, noteLinkRel } from './noteLink'

startI18n()

it('keeps the text of links to deleted blocks, but gives links without text the title of the note', async () => {
  const note = { id: '0a1b2c3d-1111-4222-8333-444455556666', title: 'Garden' }
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => ({
    note,
    block: link.endsWith('blk_here00') ? { blockId: 'blk_here00', blockType: 'paragraph', plainText: 'Roses' } : null,
    redirect: { redirected: false },
  }))
  const link = (text: string, blockId: string | null) => ({
    type: 'paragraph',
    content: [
      {
        type: 'text',
        text,
        marks: [{ type: 'link', attrs: { href: noteLinkHref(note.id, blockId), rel: noteLinkRel('auto') } }],
      },
    ],
  })
  // The first two links point to a deleted block: a stored text stays, but the default label
  // becomes "Garden". The third gets the current note and block titles. The last has no block, so
  // the note's title replaces its outdated text.
  const content = [
    link('Yard > Tulips', 'blk_gone00'),
    link(noteLinkLabel, 'blk_gone00'),
    link('Yard > Rose', 'blk_here00'),
    link('Yard', null),
  ]
  const document = await withLinkTitles({ type: 'doc', content } as RichTextDocument, { forReaders: true })
  expect(richTextToPlainText(document).split('\n')).toEqual(['Yard > Tulips', 'Garden', 'Garden > Roses', 'Garden'])
})
