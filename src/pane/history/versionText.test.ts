/*
 * Checks which text is previewed for each stored format, and how the age of a version is worded.
 * Both parts call the functions directly with fixed input, including a fixed current time.
 */
import type { TFunction } from 'i18next'
import { expect, it } from 'vitest'
import { setDateLanguage } from '@/lib/formatDate'
import { formatVersionTime, getVersionPreviewText } from './versionText'

const richText = (text: string) =>
  JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] })

it.each([
  ['Markdown as it is', { contentFormat: 'markdown', content: '# One\n\n* two' }, '# One\n\n* two'],
  ['Markdown without content', { contentFormat: 'markdown', contentText: 'words' }, 'words'],
  ['rich text', { contentFormat: 'tiptap-json', content: richText('one'), contentText: 'plain' }, 'one'],
  ['no format', { content: richText('one') }, 'one'],
  ['rich text that is none', { contentFormat: 'tiptap-json', content: 'just words', contentText: 'plain' }, 'plain'],
  ['HTML', { contentFormat: 'html', content: '<h1>One</h1><p>two</p>' }, '# One\n\ntwo'],
  ['nothing', { contentFormat: 'tiptap-json', content: '', contentText: '' }, ''],
] as const)('previews %s', (_, version, shown) => {
  // Trimmed because the conversion may add line breaks around the text.
  expect(getVersionPreviewText(version).trim()).toBe(shown)
})

it('shows the age of a version, and its date after a week', () => {
  setDateLanguage('en-US')
  const now = Date.parse('2024-05-09T08:00:00Z')
  // Returns the bare key and the number, so the checks don't depend on any translation.
  const translate = ((key: string, options?: { n: number }) =>
    `${key.replace('versions.', '')} ${options?.n ?? ''}`.trim()) as TFunction
  const shown = (time: string) => formatVersionTime(time, translate, now)
  // A time without a zone counts as UTC, so this is 30 seconds before `now`.
  expect(shown('2024-05-09 07:59:30')).toBe('justNow')
  expect(shown('2024-05-09 07:00:01')).toBe('minutesAgo 59')
  expect(shown('2024-05-09 07:00:00')).toBe('hoursAgo 1')
  expect(shown('2024-05-09T15:00:00+08:00')).toBe('hoursAgo 1')
  // Six days and 23 hours are rounded down to 6.
  expect(shown('2024-05-02 09:00:00')).toBe('daysAgo 6')
  // Exactly seven days already gives a date. It is shown in local time, so it can be May 1 in
  // zones far west of UTC.
  expect(shown('2024-05-02 08:00:00')).toMatch(/^May [12], \d\d:00 [AP]M$/)
})
