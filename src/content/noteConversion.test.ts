/*
 * Checks the conversion of notes between Markdown and rich text, from the cleaning of strings up
 * to whole stored notes. The first groups pass text through pure functions and compare it with a
 * table of expected results. The later ones convert a note, often there and back, and compare the
 * end with the start. Stored notes need the server, so spies on `api` supply the linked block ids
 * and link titles; these ids decide which block ids must survive a conversion.
 */
import { describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import { withDerivedIds } from './derivedIds'
import type { RichTextDocument, RichTextNode } from './formats'
import { markdownToHtml } from './markdownToHtml'
import { addBlockMarker, listLinkableBlocks, listMarkdownBlocks, listRichTextBlocks } from './noteBlocks'
import {
  buildConvertedNoteContent,
  cleanConvertedMarkdown,
  convertStoredNote,
  stripExportFrontMatter,
} from './noteConversion'

// Conversion takes its error message and the default link label from `t`, so translations start
// before the tests run.
startI18n()

const noteId = '0a1b2c3d-1111-4222-8333-444455556666'
/**
 * Has the full shape that cleaning looks for, with groups of 8, 4, 4, 4 and 8 to 12 hex digits. A
 * short id such as `blk_123456` wouldn't match and would stay in the text.
 */
const marker = '^blk_0a1b2c3d-0000-4000-8000-0123456789ab'

describe('cleaning converted Markdown', () => {
  // In the first case, the markers after `Two` end in two blanks, so they are first replaced by a
  // possible hard line break, which the next pass drops because no text follows. The missing fence
  // is put above `code`, the first line after the last blank one. An unclosed block with a blank
  // line above its fence is left alone.
  it.each([
    ['removes markers and the blanks before them', `One ${marker}\n\nTwo ${marker} ${marker}  `, 'One\n\nTwo'],
    ['keeps hard line breaks', 'Rose  \nis a rose   ', 'Rose  \nis a rose'],
    ['keeps them in lists', '- Rose  \n  is a rose  \n\n  red', '- Rose  \n  is a rose\n\n  red'],
    [
      'keeps a valid code block with a language',
      `Text ${marker}\n\n\`\`\`js\ncode\n\`\`\``,
      'Text\n\n```js\ncode\n```',
    ],
    ['restores a missing opening fence', `A ${marker}\n\ncode\nmore\n\`\`\``, 'A\n\n```\ncode\nmore\n```'],
    ['repairs nothing without markers', 'A\n\ncode\n```', 'A\n\ncode\n```'],
    ['keeps an unclosed code block', `A ${marker}\n\n\`\`\`\ncode`, 'A\n\n```\ncode'],
  ])('%s', (_, text, expected) => {
    // Without a `keepsId` argument, every block id counts as unused.
    expect(cleanConvertedMarkdown(text)).toBe(expected)
  })

  // A `contentFormat` key identifies an export; without it, the text stays as it is. In the last
  // case no closing `---` is found, so the front matter is read as empty and nothing is removed,
  // although the key is there.
  it.each([
    [
      'removes the front matter of exports',
      '---\ntitle: "A"\ncontentFormat: "markdown"\ncreated: 1\n---\n\nText',
      'Text',
    ],
    ['removes it if it is on a single line', '* * *\n\ntitle: A contentFormat: markdown created: 1\n\nText', 'Text'],
    [
      'keeps front matter of other programs',
      '---\ntitle: A\ncreated: 1\nupdated: 2\ntags: [b]\n---\nText',
      '---\ntitle: A\ncreated: 1\nupdated: 2\ntags: [b]\n---\nText',
    ],
    [
      'keeps keys that another program has added',
      '---\ntitle: A\ncontentFormat: markdown\n标签：红\n---\nText',
      '---\n标签：红\n---\nText',
    ],
    ['keeps text between two rules', '---\nMy words\n---\nText', '---\nMy words\n---\nText'],
    ['keeps unclosed front matter', '---\ncontentFormat: markdown', '---\ncontentFormat: markdown'],
  ])('%s', (_, text, expected) => {
    expect(stripExportFrontMatter(text)).toBe(expected)
  })
})

describe('converting a note', () => {
  it('turns comments into text, which pages hide', () => {
    const markdown = 'Seen <!-- ask Bob -->\n\n<!-- later\n\nor never -->'
    const rich = buildConvertedNoteContent(markdown, '', 'tiptap-json', 'markdown')
    // The blank line inside the second comment shrinks to one space, so the comment stays a single
    // block.
    expect(rich.contentText).toBe('Seen <!-- ask Bob -->\n<!-- later or never -->')
    expect(markdownToHtml(markdown)).toBe('<p>Seen </p>')
  })

  it('converts to the other format and back without changes', () => {
    // This front matter lacks the `contentFormat` key, so cleaning keeps it and it has to survive
    // both conversions.
    const markdown = '---\ntags: [a, b]\n---\n\n# Title\n\nA **bold** word\n\n- one\n- two\n\n```yaml\na: b\n```'
    const rich = buildConvertedNoteContent(markdown, '', 'tiptap-json')
    expect(rich.contentFormat).toBe('tiptap-json')
    expect(rich.contentText).toContain('A bold word')
    // No stored format is passed, so only the JSON itself tells that this is rich text.
    expect(buildConvertedNoteContent(rich.content, rich.contentText, 'markdown').content).toBe(markdown)
  })

  it('throws if a note with text would become empty', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    // Empty Markdown beside plain text that isn't blank is the combination that makes the
    // conversion throw.
    expect(() => buildConvertedNoteContent('', 'Words that only the plain text holds', 'markdown')).toThrow()
  })
})

describe('converting a stored note', () => {
  it('restores link titles and HTML blocks, which Markdown does not store', async () => {
    const href = 'note:11111111-1111-4111-8111-111111111111'
    // As nothing is linked, a block id in the rich text counts as unused on the way back to
    // Markdown.
    vi.spyOn(api, 'getLinkedBlocks').mockResolvedValue({ blockIds: [] })
    const resolve = vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => {
      if (link !== href) throw new Error('gone')
      return { note: { id: 'n', title: 'Garden' }, block: null }
    })
    const markdown = `<p style="text-align:center">Title</p>\n\none ![a](/b.png)[[${href}]]\n\n<img src="/c.png" alt="c" width="9" />\n\n<img src="/d.png" alt="d" width="9" />\n\ntwo [[${href}|mine]] [[${href}#blk:blk_123456]]`
    // The text starts with `<p`, which detection takes for HTML. The stored format `markdown`
    // makes the conversion use it as Markdown all the same.
    const stored = { id: 'n', content: markdown, contentText: '', contentFormat: 'markdown' as const }
    const { converted: rich } = await convertStoredNote(stored, 'tiptap-json')
    const texts = (JSON.parse(rich.content) as RichTextNode).content?.map((block) =>
      block.content?.map(({ text }) => text).join(''),
    )
    // Images have no text, so their blocks give empty strings. The link to a block can't be
    // resolved and falls back to the default label.
    expect(texts).toEqual(['Title', 'one Garden', '', '', 'two mine Linked note'])
    // Of the three links, `mine` has a fixed text and needs no lookup.
    expect(resolve).toHaveBeenCalledTimes(2)
    // Inserts an id right after the matched text, which `$&` repeats. No link points to this id,
    // so it must not show up as a marker in the Markdown.
    const marked = rich.content.replaceAll('"type":"paragraph","attrs":{', '$&"blockId":"blk_123456",')
    expect((await convertStoredNote({ ...rich, id: 'n', content: marked }, 'markdown')).converted.content).toBe(
      markdown,
    )
  })

  it('keeps the ids of linked blocks in both directions', async () => {
    const blocks = [
      '# Title',
      'Some words\nin two lines',
      '- one\n  - inner\n- two',
      '1. first\n2. second',
      '- [x] done',
      '> said\n>\n> twice',
      '```js\ncode\n```',
      '| a | b |\n| --- | --- |\n| c | d |',
      '$$\nx^2\n$$',
      '<p style="text-align:center">middle</p>',
      `![[note:${noteId}#blk:blk_123456]]`,
      '<table><tr><td colspan="2">wide</td></tr></table>',
    ]
    for (const text of blocks) {
      // A text may yield several linkable blocks; each makes its own round trip as the only linked
      // one.
      for (const { blockId } of listLinkableBlocks(text, noteId, 9)) {
        vi.spyOn(api, 'getLinkedBlocks').mockResolvedValue({ blockIds: [blockId] })
        // If no marker can be added, the text is empty and the comparison of ids below fails.
        const marked = addBlockMarker(text, noteId, blockId) ?? ''
        const stored = { id: noteId, content: marked, contentText: '', contentFormat: 'markdown' as const }
        const rich = await convertStoredNote(stored, 'tiptap-json')
        const found = listRichTextBlocks(JSON.parse(rich.converted.content)).map(({ blockId }) => blockId)
        expect([found, rich.blocksWithoutId], marked).toEqual([[blockId], []])
        const back = await convertStoredNote({ id: noteId, ...rich.converted }, 'markdown')
        expect(listMarkdownBlocks(back.converted.content), marked).toMatchObject([{ blockId }])
        expect(back.blocksWithoutId).toEqual([])
        // The Markdown may be spelled differently after a round trip, so the test compares the
        // rich text of both conversions instead.
        const again = await convertStoredNote({ id: noteId, ...back.converted }, 'tiptap-json')
        expect(again.converted.content, marked).toBe(rich.converted.content)
      }
    }
  })

  it('keeps derived ids of linked blocks, and reports blocks that lose theirs', async () => {
    const line = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
    const cell = { type: 'tableCell', content: [line('in a cell')] }
    const document: RichTextDocument = {
      type: 'doc',
      content: [line('one'), line('two'), { type: 'table', content: [{ type: 'tableRow', content: [cell] }] }],
    }
    // Derives the ids from the note id and the document, as `convertStoredNote` does, so that they
    // match the ones it finds.
    const ids = listRichTextBlocks(withDerivedIds(noteId, document)).map(({ blockId }) => blockId)
    // `ids[1]` belongs to `two` and `ids[3]` to the text in the table. No block has the id
    // `blk_gone`, and since only blocks of the source can be reported, it's ignored.
    vi.spyOn(api, 'getLinkedBlocks').mockResolvedValue({ blockIds: [ids[1], ids[3], 'blk_gone'] as string[] })
    const content = JSON.stringify(document)
    const stored = { id: noteId, content, contentText: '', contentFormat: 'tiptap-json' as const }
    // The line `one` has a derived id too, but gets no marker because nothing links to it.
    expect(await convertStoredNote(stored, 'markdown')).toMatchObject({
      converted: { content: `one\n\ntwo ^${ids[1]}\n\n|  |\n| --- |\n| in a cell |` },
      blocksWithoutId: ['in a cell'],
    })
  })
})
