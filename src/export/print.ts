/*
 * Prints a note by passing its standalone HTML page to the print bridge, with a translated name
 * for empty titles.
 */
import { t } from '@/i18n'
import { type PrintResult, requestNotePrint } from './notePrintBridge'
import type { PrintableNote } from './printableNote'
import { buildExportHtmlDocument } from './printPage'

export async function printNote(note: PrintableNote): Promise<PrintResult> {
  return requestNotePrint(await buildExportHtmlDocument(note), note.title || t('common.untitledNote'))
}
