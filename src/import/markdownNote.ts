/*
 * Turns one file into one stored note: the text is decoded, converted to `tiptap-json` and sent,
 * then the note is read back by its new id. Markdown files can also supply a title and dates from
 * front matter, and their text is searched for missing files.
 */
import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { decodeText } from '@/lib/decodeText'
import { convertNote, readFrontMatter } from './convert'
import { listMissingFiles } from './missingFiles'
import { removeExtension } from './records'
import './texts'

const maxFileSize = 10 * 2 ** 20
const previewLength = 200

/** Imports a Markdown or text file as one note. `missingFiles`: names of files that it refers to. */
export async function importMarkdownAsNote({
  notebookId,
  file,
}: {
  notebookId: string
  file: File
}): Promise<{ note: Note; previewText: string; missingFiles: string[] }> {
  // Checked before the file is read into memory. Exactly 10 MiB still passes.
  if (file.size > maxFileSize) {
    const size = (file.size / 2 ** 20).toFixed(1)
    throw new Error(t('importedNotes.fileTooLarge', { size }))
  }
  // A leading byte order mark would keep a heading on the first line from matching below.
  const text = decodeText(await file.arrayBuffer()).replace(/^\ufeff/, '')
  const source = /\.(?:md|markdown)$/i.test(file.name) ? 'md' : 'txt'
  const frontMatter = source === 'md' ? readFrontMatter(text) : undefined
  // Takes the first level-one heading: `# Plan` gives `Plan`, while `## Plan` doesn't match. It is
  // used only if front matter has no title, and the file name comes last.
  const heading = frontMatter && /^[ \t]*#[ \t]+(\S.*)$/m.exec(frontMatter.body)?.[1]?.trim()
  const { content, contentText, contentFormat } = await convertNote({ source, name: file.name }, text, 'tiptap-json')
  const answer = await api.importNotes(
    [
      {
        title: frontMatter?.title || heading || removeExtension(file.name),
        content,
        contentText,
        contentFormat,
        createdAt: frontMatter?.createdAt,
        updatedAt: frontMatter?.updatedAt,
      },
    ],
    notebookId,
  )
  const note = await api.getNote(answer.notes[0]?.id ?? '')
  const missingFiles = source === 'md' ? listMissingFiles(text, file.name) : []
  return { note, previewText: contentText.slice(0, previewLength), missingFiles }
}
