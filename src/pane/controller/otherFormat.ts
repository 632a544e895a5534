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
  const target = converted.contentFormat === 'markdown' ? 'markdown' : 'tiptap-json'
  const markdownOf = (content: string, format: Note['contentFormat']) =>
    buildConvertedNoteContent(content, '', 'markdown', format).content
  // Spaces and signs that the other format writes in its own way are no change of anybody's.
  const convert = (content: string) =>
    markdownOf(buildConvertedNoteContent(content, '', target, typed.contentFormat).content, target)
  const own = convert(typed.content)
  const incoming = markdownOf(converted.content, converted.contentFormat)
  const before = convert(base)
  const merged = mergeIncoming(before, own, incoming)
  const joined = merged.apply(Text.of(own.split('\n'))).toString()
  // What this format can't hold was let go by whoever converted the note, but none of what has been typed since.
  const unheld = missingWords(before, markdownOf(base, typed.contentFormat)).join(' ')
  if (missingWords(`${joined} ${unheld}`, markdownOf(typed.content, typed.contentFormat)).length > 0) return null
  const { content, contentText } = buildConvertedNoteContent(joined, '', target, 'markdown')
  return { title: converted.title, content, contentText }
}

function missingWords(text: string, words: string): string[] {
  const count = new Map<string, number>()
  for (const word of text.match(wordsPattern) ?? []) count.set(word, (count.get(word) ?? 0) + 1)
  return (words.match(wordsPattern) ?? []).filter((word) => {
    const left = count.get(word) ?? 0
    count.set(word, left - 1)
    return left <= 0
  })
}

const wordsPattern = /[\p{L}\p{N}]+/gu
