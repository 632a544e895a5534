import './texts'
import { api } from '@/api'
import { formatWordImportSize } from './docxArchive'
import { withDocxEnding, withoutDocxEnding } from './docxFile'

/** A Word document that stays one, beside the notes that are made of such documents. */
interface WordFile {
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

/**
 * Stores a new version of a note's Word document. The note's text is the editor's: it changes the link. The old file stays,
 * since undo and older versions of the note still lead to it.
 */
export async function replaceWordAttachment({ noteId, file }: { noteId: string; file: File }) {
  const { id: attachmentId, url, size } = await api.attachments.upload(noteId, file)
  const filename = withDocxEnding(file.name)
  return { attachmentId, url, filename, size, title: withoutDocxEnding(filename) }
}
