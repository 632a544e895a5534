import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import { readNote } from './reading'

startI18n()

it('names the notes that a text leads to, on paper and in pictures', async () => {
  const href = 'note:11111111-1111-4111-8111-111111111111'
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => {
    if (link !== href) throw new Error('gone')
    return { note: { id: 'n', title: 'Garden & <b>' }, block: null }
  })
  const content = `[[${href}]], [[${href}|mine]], [[${href}#blk:blk_123456]][^1]\n\n[^1]: [[${href}]]`
  const { body } = await readNote({ id: 'a', title: 'Plan', content, contentFormat: 'markdown' })
  expect(body.textContent?.trim()).toBe('Garden & <b>, mine, Linked note[1][1] Garden & <b>')
})
