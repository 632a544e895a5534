/*
 * Brings the text of a conflict copy into its note and reports the outcome in a toast. The copy is
 * read once, but `addMissingText` runs on the server's current note in every attempt of
 * `changeNoteText`, so a version conflict leads to a new comparison. The copy is first converted
 * to the note's format if theirs differ, then compared block by block.
 */
import type { Note } from '@/api/records'
import { appendNodes } from '@/content/appendNodes'
import type { RichTextDocument } from '@/content/formats'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { richTextToPlainText } from '@/content/noteBlocks'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { changeNoteText } from '../changeNoteText'
import { readNoteFromServer } from '../reading/serverNote'
import { splitMarkdown } from './extendConflictCopy'

/** Appends to the note all text of its conflict copy that the note lacks. */
export async function addToNote(noteId: string, copyId: string): Promise<void> {
  try {
    const copy = await readNoteFromServer(copyId)
    await changeNoteText(noteId, (note) => addMissingText(note, copy))
    // Also shown when nothing was missing: a `null` from `addMissingText` ends the change without
    // saving.
    toast.success(t('offline.conflict.added'))
  } catch (error) {
    toast.error(messageOf(error, t('offline.conflict.failed')))
  }
}

function addMissingText(note: Note, copy: Note): Pick<Note, 'content' | 'contentText'> | null {
  const target = note.contentFormat === 'markdown' ? 'markdown' : 'tiptap-json'
  // The note or its copy may have been converted since.
  const { content: copied } =
    (copy.contentFormat === 'markdown') === (target === 'markdown')
      ? copy
      : buildConvertedNoteContent(copy.content, copy.contentText, target, copy.contentFormat)
  if (target === 'markdown') {
    // For the note "one\n\ntwo" and the copy "one\n\nmine", only "mine" remains, which gives
    // "one\n\ntwo\n\nmine".
    const missing = splitMarkdown(copied).filter(({ text }) => !note.content.includes(text.trim()))
    if (missing.length === 0) return null
    const content = [note.content.trimEnd(), ...missing.map(({ text }) => text)].join('\n\n')
    return { content, contentText: markdownToPlainText(content, t('links.defaultLabel')) }
  }
  const blocksOf = (content: string) => (JSON.parse(content || '{}') as RichTextDocument).content ?? []
  // Blocks are compared by their plain text, so one that differs only in formatting or id counts
  // as present.
  const noteTexts = new Set(blocksOf(note.content).map(richTextToPlainText))
  const missing = blocksOf(copied).filter((block) => !noteTexts.has(richTextToPlainText(block)))
  // New block ids: the note may contain another version of the block under the old id.
  const content = appendNodes(
    note.content,
    missing.map((block) => ({ ...block, attrs: { ...block.attrs, blockId: null } })),
  )
  // The plain text is derived from the combined document, so both saved fields agree.
  return missing.length > 0 && content
    ? { content, contentText: richTextToPlainText(JSON.parse(content) as RichTextDocument) }
    : null
}
