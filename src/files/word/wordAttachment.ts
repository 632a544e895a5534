import { api } from '@/api'
import { formatWordImportSize } from './docxArchive'
import { withDocxExtension, withoutDocxExtension } from './docxFile'

/** The link text for an attached Word document: "Plan.docx (18.4 KB)". */
export function wordFileLabel({ filename, size }: { filename: string; size: number }): string {
  return `${filename} (${formatWordImportSize(size)})`
}

/** Uploads an edited version as a new file: undo and older versions need the old one. The caller updates the link. */
export async function replaceWordAttachment({ noteId, file }: { noteId: string; file: File }) {
  const { id: attachmentId, url, size } = await api.attachments.upload(noteId, file)
  const filename = withDocxExtension(file.name)
  return { attachmentId, url, filename, size, title: withoutDocxExtension(filename) }
}
