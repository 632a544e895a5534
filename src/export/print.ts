import { t } from '@/i18n'
import { type PrintResult, requestNotePrint } from './notePrintBridge'
import { buildExportHtmlDocument } from './page'
import type { ReadingNote } from './reading'

export async function printNote(note: ReadingNote): Promise<PrintResult> {
  return requestNotePrint(await buildExportHtmlDocument(note), note.title || t('common.untitledNote'))
}
