/*
 * Builds the error for a text that exceeds the limit of a note.
 */
import { maxNoteText } from '@/content/noteLimits'
import { sliceText } from '@/lib/sliceText'
import { HttpError } from '../httpError'

const maxTitleLength = 80

export function textTooLong(title = ''): HttpError {
  const name = sliceText(title.trim(), 0, maxTitleLength)
  // Chinese counts in 万, ten thousands, so 2 million would read as 200 万.
  const maxMillions = maxNoteText / 1_000_000
  return new HttpError(413, 'NOTE_TOO_LONG', {
    en: `${name ? `“${name}”` : 'A text'} is longer than a note can be: ${maxMillions} million characters, pictures not counted. Please split it first.`,
    zh: `${name ? `「${name}」` : '有一篇笔记'}过长：每篇笔记最多 ${maxMillions * 100} 万字符（不含图片），请先拆分`,
  })
}
