import { t } from '@/i18n'
import { DocxImportError, type ImportLeftovers } from './wordImport/importError'
import { rollbackDocxImport, runDocxImport, type WordImportResult } from './wordImport/runDocxImport'
import { reportWordImportProgress, startWordImportJob } from './wordImport/wordImportJob'
import './wordImport/texts'

/** Import and export of Word documents. Loaded on first use. */
export { pickDocxFile } from './word/docxFile'
export { downloadDocxBlob, exportNoteAsDocx } from './word/exportNoteAsDocx'
export { replaceWordAttachment, wordFileLabel } from './word/wordAttachment'
export { docxToHtml } from './wordImport/docxToHtml'

/** Imports a Word document as a note and shows the progress. Rejects if the user closes the dialog after an error. */
export function importDocxAsNote({ notebookId, file }: { notebookId: string; file: File }): Promise<WordImportResult> {
  let leftovers: ImportLeftovers | null = null
  return startWordImportJob(file, async (signal) => {
    if (leftovers) {
      reportWordImportProgress({ stage: 'read', percent: 2, message: t('wordImport.says.clearing') })
      leftovers = await rollbackDocxImport(leftovers)
      if (leftovers?.note === 'there') {
        const error = new DocxImportError('SAVE_FAILED', t('wordImport.remains.stillThere'))
        throw Object.assign(error, { leftovers })
      }
    }
    try {
      return await runDocxImport({ file, notebookId, signal, onProgress: reportWordImportProgress })
    } catch (error) {
      leftovers = (error as DocxImportError).leftovers ?? null
      throw error
    }
  })
}
