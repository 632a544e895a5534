import { api } from '@/api'
import { formatWordImportSize } from './docxArchive'
import { withDocxEnding, withoutDocxEnding } from './docxFile'

/** What a link to a Word document says that stays one: "Plan.docx (18.4 KB)". */
export function wordFileLabel({ filename, size }: { filename: string; size: number }): string {
  return `${filename} (${formatWordImportSize(size)})`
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
