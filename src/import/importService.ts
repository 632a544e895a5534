/* Entry point of the file import. Loaded on first use. */

export { importNotes } from './importFiles'
export { importMarkdownAsNote } from './markdownNote'
export { reportMissingFiles } from './missingFiles'
export { readMarkdownFiles, readMarkdownFromZipWithMeta } from './readers/readFiles'
export { type ImportFileRecord, MAX_PDF_SIZE, PDF_NO_TEXT_LAYER_FLAG, PDF_TOO_LARGE_FLAG } from './records'
