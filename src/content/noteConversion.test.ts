import { describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import type { RichTextNode } from './formats'
import {
  buildConvertedNoteContent,
  cleanConvertedMarkdown,
  convertStoredNote,
  stripExportFrontMatter,
} from './noteConversion'

startI18n()

const marker = '^blk_0a1b2c3d-0000-4000-8000-0123456789ab'

describe('cleaning converted Markdown', () => {
  it.each([
    ['markers go, with the blanks before them', `One ${marker}\n\nTwo ${marker} ${marker}  `, 'One\n\nTwo'],
    ['a line break of two blanks stays', 'Rose  \nis a rose   ', 'Rose  \nis a rose'],
    ['in a list, too', '- Rose  \n  is a rose  \n\n  red', '- Rose  \n  is a rose\n\n  red'],
    ['a sound block with a language stays', `Text ${marker}\n\n\`\`\`js\ncode\n\`\`\``, 'Text\n\n```js\ncode\n```'],
    ['a closing fence gets its opener back', `A ${marker}\n\ncode\nmore\n\`\`\``, 'A\n\n```\ncode\nmore\n```'],
    ['nothing is repaired without markers', 'A\n\ncode\n```', 'A\n\ncode\n```'],
    ['a block that runs to the end stays', `A ${marker}\n\n\`\`\`\ncode`, 'A\n\n```\ncode'],
  ])('%s', (_, text, expected) => {
    expect(cleanConvertedMarkdown(text)).toBe(expected)
  })

  it.each([
    ['an export header goes', '---\ntitle: "A"\ncontentFormat: "markdown"\ncreated: 1\n---\n\nText', 'Text'],
    ['its flattened form too', '* * *\n\ntitle: A contentFormat: markdown created: 1\n\nText', 'Text'],
    [
      'the head of another program stays',
      '---\ntitle: A\ncreated: 1\nupdated: 2\ntags: [b]\n---\nText',
      '---\ntitle: A\ncreated: 1\nupdated: 2\ntags: [b]\n---\nText',
    ],
    [
      'what another program has added to it stays',
      '---\ntitle: A\ncontentFormat: markdown\n标签：红\n---\nText',
      '---\n标签：红\n---\nText',
    ],
    ['text between two rules stays', '---\nMy words\n---\nText', '---\nMy words\n---\nText'],
    ['an open header stays', '---\ncontentFormat: markdown', '---\ncontentFormat: markdown'],
  ])('%s', (_, text, expected) => {
    expect(stripExportFrontMatter(text)).toBe(expected)
  })
})

describe('converting a note', () => {
  it('goes to the other format and back', () => {
    const markdown = '# Title\n\nA **bold** word\n\n- one\n- two'
    const rich = buildConvertedNoteContent(markdown, '', 'tiptap-json')
    expect(rich.contentFormat).toBe('tiptap-json')
    expect(rich.contentText).toContain('A bold word')
    expect(buildConvertedNoteContent(rich.content, rich.contentText, 'markdown').content).toBe(markdown)
  })

  it('fails rather than emptying a note that has text', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    expect(() => buildConvertedNoteContent('', 'Words that only the plain text holds', 'markdown')).toThrow()
  })
})

describe('converting a stored note', () => {
  it('brings back what Markdown leaves out or hides', async () => {
    const href = 'note:11111111-1111-4111-8111-111111111111'
    const resolve = vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => {
      if (link !== href) throw new Error('gone')
      return { note: { id: 'n', title: 'Garden' }, block: null }
    })
    const markdown = `<p style="text-align:center">Title</p>\n\none ![a](/b.png)[[${href}]]\n\n<img src="/c.png" alt="c" width="9" />\n\n<img src="/d.png" alt="d" width="9" />\n\ntwo [[${href}|mine]] [[${href}#blk:blk_123456]]`
    const stored = { content: markdown, contentText: '', contentFormat: 'markdown' as const }
    const rich = await convertStoredNote(stored, 'tiptap-json')
    const texts = (JSON.parse(rich.content) as RichTextNode).content?.map((block) =>
      block.content?.map(({ text }) => text).join(''),
    )
    expect(texts).toEqual(['Title', 'one Garden', '', '', 'two mine Linked note'])
    expect(resolve).toHaveBeenCalledTimes(2)
    const marked = rich.content.replaceAll('"type":"paragraph","attrs":{', '$&"blockId":"blk_123456",')
    expect((await convertStoredNote({ ...rich, content: marked }, 'markdown')).content).toBe(markdown)
  })
})
