/*
 * Renders small notes in Markdown and in the editor's JSON format, and checks the resulting
 * elements: titles of linked notes, numbers of footnotes and the alignment of pictures. Requests
 * for linked notes are mocked.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { plainTextWithLinkTitles } from '@/content/linkTitles'
import { noteLinkRel } from '@/content/noteLink'
import { startI18n } from '@/i18n'
import { renderPrintableNote } from './printableNote'

// Has to run before the tests, since they expect translated text such as "Linked note".
startI18n()

it('shows the titles of linked notes in print and images', async () => {
  const href = 'note:11111111-1111-4111-8111-111111111111'
  // Only the exact address resolves. The same address with a block suffix fails, which tests links
  // whose target is gone.
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => {
    if (link !== href) throw new Error('gone')
    return { note: { id: 'n', title: 'Garden & <b>' }, block: null }
  })
  // Covers a link with the current title, one with an alias, one that can't be resolved, and one
  // inside a footnote.
  const content = `[[${href}]], [[${href}|mine]], [[${href}#blk:blk_123456]][^1]\n\n[^1]: [[${href}]]`
  const { body } = await renderPrintableNote({ id: 'a', title: 'Plan', content, contentFormat: 'markdown' })
  expect(body.textContent?.trim()).toBe('Garden & <b>, mine, Linked note[1][1] Garden & <b>')

  // Rich text stores the title of the time when the link was made.
  const link = (text: string, mode: 'auto' | 'alias', to = href) => {
    const marks = [{ type: 'link', attrs: { href: to, rel: noteLinkRel(mode) } }]
    return { type: 'text', text: `${text}, `, marks }
  }
  // The comma is part of the link text, so it shows what was replaced: "Yard, " gives way to the
  // title as a whole, while the alias and the lost link keep their text and comma.
  const line = [link('Yard', 'auto'), link('ours', 'alias'), link('Lost', 'auto', `${href}#blk:blk_123456`)]
  const rich = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: line }] })
  const read = await renderPrintableNote({ id: 'a', title: 'Plan', content: rich, contentFormat: 'tiptap-json' })
  expect(read.body.textContent?.trim()).toBe('Garden & <b>ours, Lost,')
  expect(await plainTextWithLinkTitles({ content: rich, contentText: '', contentFormat: 'tiptap-json' })).toBe(
    'Garden & <b>ours, Lost,',
  )
})

it('puts the number of a footnote into its first paragraph, and numbers references within it', async () => {
  // The second footnote refers to the first, has the same mark in code, where it must stay as
  // written, and continues with an indented paragraph, which must not get a number.
  const content = 'a[^why]b[^how]\n\n[^why]: one\n\n[^how]: as [^why] `[^why]`\n\n    more'
  const { body } = await renderPrintableNote({ id: 'a', title: 'Plan', content, contentFormat: 'markdown' })
  const [, second] = body.querySelectorAll('[data-footnote-def]')
  expect([...(second?.children ?? [])].map(({ textContent }) => textContent)).toEqual(['[2] as [1] [^why]', 'more'])
})

it.each([
  ['![a](SRC)', true],
  ['<img src="SRC" width="20">', true],
  ['words ![a](SRC)', false],
  ['![a](SRC) ![b](SRC)', false],
  ['<p style="text-align:right"><img src="SRC"></p>', false],
])('centers a picture only if it is alone in its paragraph: %s', async (text, isCentered) => {
  // Replaces all occurrences, because one of the samples contains two pictures.
  const content = text.replaceAll('SRC', 'data:image/png;base64,iVBORw0KGgo=')
  const { body } = await renderPrintableNote({ id: 'a', title: 'Plan', content, contentFormat: 'markdown' })
  expect(body.querySelector('img')?.closest('p')?.style.textAlign === 'center').toBe(isCentered)
})
