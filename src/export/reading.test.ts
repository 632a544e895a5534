/*
 * Renders small Markdown notes with `readNote` and compares the resulting text, to check the
 * titles of linked notes and the numbers of footnotes.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import { readNote } from './reading'

startI18n()

it('names the notes that a text leads to, on paper and in pictures', async () => {
  const href = 'note:11111111-1111-4111-8111-111111111111'
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => {
    // The link with `#blk:` isn't equal to `href`, so it fails here and is expected to show
    // "Linked note".
    if (link !== href) throw new Error('gone')
    return { note: { id: 'n', title: 'Garden & <b>' }, block: null }
  })
  const content = `[[${href}]], [[${href}|mine]], [[${href}#blk:blk_123456]][^1]\n\n[^1]: [[${href}]]`
  const { body } = await readNote({ id: 'a', title: 'Plan', content, contentFormat: 'markdown' })
  expect(body.textContent?.trim()).toBe('Garden & <b>, mine, Linked note[1][1] Garden & <b>')
})

it('a footnote of several paragraphs begins beside its number, and refers to others by theirs', async () => {
  // The indented "more" is the second paragraph of the footnote `how`. The reference in backticks
  // is code and must stay as typed.
  const content = 'a[^why]b[^how]\n\n[^why]: one\n\n[^how]: as [^why] `[^why]`\n\n    more'
  const { body } = await readNote({ id: 'a', title: 'Plan', content, contentFormat: 'markdown' })
  const [, second] = body.querySelectorAll('[data-footnote-def]')
  expect([...(second?.children ?? [])].map(({ textContent }) => textContent)).toEqual(['[2] as [1] [^why]', 'more'])
})
