import { Text } from '@codemirror/state'
import type { Note } from '@/api/records'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { mergeIncoming } from '@/markdown/source/mergeTexts'
import type { NoteText } from './state'

/**
 * What somebody has typed into a note since `base`, put into the text that the note has got in another format. null: some
 * of it would be missing there.
 */
export function carryWords(
  base: string,
  typed: Pick<Note, 'content' | 'contentFormat'>,
  converted: Note,
): NoteText | null {
  const markdownOf = (content: string, format: Note['contentFormat']) =>
    buildConvertedNoteContent(content, '', 'markdown', format).content
  const own = markdownOf(typed.content, typed.contentFormat)
  const incoming = markdownOf(converted.content, converted.contentFormat)
  const merged = mergeIncoming(markdownOf(base, typed.contentFormat), own, incoming)
  const joined = merged.apply(Text.of(own.split('\n'))).toString()
  if (!hasWords(joined, own)) return null
  const target = converted.contentFormat === 'markdown' ? 'markdown' : 'tiptap-json'
  const { content, contentText } = buildConvertedNoteContent(joined, '', target, 'markdown')
  return { title: converted.title, content, contentText }
}

function hasWords(text: string, words: string): boolean {
  const count = new Map<string, number>()
  for (const word of text.match(wordsPattern) ?? []) count.set(word, (count.get(word) ?? 0) + 1)
  return (words.match(wordsPattern) ?? []).every((word) => {
    const left = count.get(word) ?? 0
    count.set(word, left - 1)
    return left > 0
  })
}

const wordsPattern = /[\p{L}\p{N}]+/gu
