import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { decodeText } from '@/lib/decodeText'
import { convertSingle, readFrontMatter } from './convert'
import { listMissingFiles } from './missingFiles'
import { withoutEnding } from './records'
import './texts'

const maxFileSize = 10 * 2 ** 20
const previewLength = 200

/** Imports a Markdown or text file as one note. `lacking`: names of files that it refers to. */
export async function importMarkdownAsNote({
  notebookId,
  file,
}: {
  notebookId: string
  file: File
}): Promise<{ note: Note; previewText: string; lacking: string[] }> {
  if (file.size > maxFileSize) {
    const size = (file.size / 2 ** 20).toFixed(1)
    throw new Error(t('importedNotes.fileTooLarge', { size }))
  }
  const text = decodeText(await file.arrayBuffer()).replace(/^\ufeff/, '')
  const source = /\.(?:md|markdown)$/i.test(file.name) ? 'md' : 'txt'
  const head = source === 'md' ? readFrontMatter(text) : undefined
  const heading = head && /^[ \t]*#[ \t]+(\S.*)$/m.exec(head.body)?.[1]?.trim()
  const { content, contentText, contentFormat } = await convertSingle({ source, name: file.name }, text, 'tiptap-json')
  const answer = await api.importNotes(
    [
      {
        title: head?.title || heading || withoutEnding(file.name),
        content,
        contentText,
        contentFormat,
        createdAt: head?.createdAt,
        updatedAt: head?.updatedAt,
      },
    ],
    notebookId,
  )
  const note = await api.getNote(answer.notes[0]?.id ?? '')
  const lacking = source === 'md' ? listMissingFiles(text, file.name) : []
  return { note, previewText: contentText.slice(0, previewLength), lacking }
}
