import './texts'
import { api } from '@/api'
import type { Attachment, Note } from '@/api/records'
import { t } from '@/i18n'
import { messageOf } from '@/lib/messageOf'
import { formatWordImportSize } from './docxArchive'
import { docxType, withDocxEnding, withoutDocxEnding } from './docxFile'
import { createBlankDocx } from './writeDocx'

/** A Word document that stays one, beside the notes that are made of such documents. */
export interface WordFile {
  url: string
  /** With its ending. */
  filename: string
  /** In bytes */
  size: number
}

/** What a link to it says: "Plan.docx (18.4 KB)". */
export const wordFileLabel = ({ filename, size }: Omit<WordFile, 'url'>) =>
  `${filename} (${formatWordImportSize(size)})`

/** A note that is nothing but a title and the link to its document, as it is stored. */
export function buildWordAttachmentCard({ title, url, ...file }: WordFile & { title: string }): string {
  const link = { type: 'link', attrs: { href: url, target: '_blank', rel: 'noopener noreferrer' } }
  return JSON.stringify({
    type: 'doc',
    content: [
      { type: 'heading', attrs: { level: 1 }, content: [{ type: 'text', text: title }] },
      {
        type: 'paragraph',
        content: [
          { type: 'text', text: '📎 ' },
          { type: 'text', text: wordFileLabel(file), marks: [link] },
          { type: 'text', text: ' ' },
        ],
      },
    ],
  })
}

interface NewWordNote {
  notebookId: string
  title?: string
  author?: string
}

/** Makes a note around an empty Word document. */
export async function createWordNote(
  options: NewWordNote,
): Promise<{ note: Note; attachmentId: string; attachmentUrl: string }> {
  const { notebookId, author } = options
  const title = options.title?.trim() || t('word.newDocument')
  const filename = withDocxEnding(title)
  const created = await api.createNote({ notebookId, title })
  let file: Attachment
  try {
    const blob = await createBlankDocx({ title, author })
    file = await api.attachments.upload(created.id, new File([blob], filename, { type: docxType }))
  } catch (error) {
    const message = messageOf(error)
    throw new Error(t('word.notCreated', { message }), { cause: error })
  }
  const { id: attachmentId, url, size } = file
  const note = await api.updateNote(created.id, {
    content: buildWordAttachmentCard({ title, filename, url, size }),
    contentText: `📎 ${filename}`,
    version: created.version,
  })
  return { note, attachmentId, attachmentUrl: url }
}

/**
 * Stores a new version of a note's Word document. The note's text is the editor's: it changes the link. The old file stays,
 * since undo and older versions of the note still lead to it.
 */
export async function replaceWordAttachment({ noteId, file }: { noteId: string; file: File }) {
  const { id: attachmentId, url, size } = await api.attachments.upload(noteId, file)
  const filename = withDocxEnding(file.name)
  return { attachmentId, url, filename, size, title: withoutDocxEnding(filename) }
}
