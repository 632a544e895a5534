import { t } from '@/i18n'
import { type PrintResult, requestNotePrint } from './notePrintBridge'
import { buildExportHtmlDocument } from './page'
import type { PrintableNote } from './printableNote'

export async function printNote(note: PrintableNote): Promise<PrintResult> {
  return requestNotePrint(await buildExportHtmlDocument(note), note.title || t('common.untitledNote'))
}
