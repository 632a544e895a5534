import type { ContentFormat } from '@/api/records'
import type { RichTextDocument } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { isSupportedTime } from '@/lib/dateKeys'
import { sliceText } from '@/lib/sliceText'
import { invalid } from '../httpError'
import { anyLength, flagOf, type Input, idOf, numberOf, textOf } from '../requests/input'
import { parseJson } from '../requests/json'
import type { NoteFields } from './notes'
import { serverTimestamp } from './time'

/** Bytes of a request with a note's text. A Chinese character takes three. */
export const maxNoteBody = 64 * 2 ** 20
const formats: readonly ContentFormat[] = ['tiptap-json', 'markdown', 'html']
/** Characters. Indexing more would block the server. */
const maxPlainTextLength = 8 * 2 ** 20

export function noteFieldsOf(input: Input): NoteFields & { version?: number } {
  const contentFormat = textOf(input, 'contentFormat') as ContentFormat | undefined
  if (contentFormat && !formats.includes(contentFormat)) throw invalid('Unknown note format.', '未知的笔记格式')
  const content = textOf(input, 'content', anyLength)
  return {
    title: textOf(input, 'title', anyLength),
    content,
    contentText: truncated(
      textOf(input, 'contentText', anyLength) ?? (content === undefined ? undefined : plainTextOf(content)),
    ),
    contentFormat,
    notebookId: idOf(input, 'notebookId'),
    isPinned: flagOf(input, 'isPinned'),
    isFavorite: flagOf(input, 'isFavorite'),
    isLocked: flagOf(input, 'isLocked'),
    isArchived: flagOf(input, 'isArchived'),
    isTrashed: flagOf(input, 'isTrashed'),
    ...orderFieldsOf(input),
    version: numberOf(input, 'version'),
  }
}

/** Fields that folders have, too. */
export function orderFieldsOf(input: Input): Pick<NoteFields, 'sortOrder' | 'createdAt' | 'updatedAt'> {
  return {
    sortOrder: numberOf(input, 'sortOrder'),
    createdAt: timeOf(input, 'createdAt'),
    updatedAt: timeOf(input, 'updatedAt'),
  }
}

const truncated = (text: string | undefined) => text && sliceText(text, 0, maxPlainTextLength)

/** Derives `contentText`, which lists and search need, for clients that send only `content`. */
function plainTextOf(content: string): string {
  // Twice the limit, since markup doesn't count.
  const beginning = sliceText(content, 0, 2 * maxPlainTextLength)
  if (!content.startsWith('{')) return markdownToPlainText(beginning)
  try {
    return richTextToPlainText(parseJson(content) as RichTextDocument)
  } catch {
    return markdownToPlainText(beginning)
  }
}

/** For times from imports, in any zone. undefined if invalid. */
function timeOf(input: Input, name: string): string | undefined {
  const value = textOf(input, name)
  if (!value) return undefined
  const time = Date.parse(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(value) ? `${value.replace(' ', 'T')}Z` : value)
  return isSupportedTime(time) ? serverTimestamp(new Date(time)) : undefined
}
