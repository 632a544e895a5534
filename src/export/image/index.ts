import type { PrintableNote } from '../printableNote'
import { NoteImageExportDialog } from './NoteImageExportDialog'
import { setImageExportDialog } from './NoteImageExportHost'
import { type NoteImageExportOptions, requestNoteImageExport } from './request'

/** Opens the image export dialog. Returns false if the export is cancelled or fails. */
export async function exportNoteAsImage(note: PrintableNote, options: NoteImageExportOptions = {}): Promise<boolean> {
  try {
    setImageExportDialog(NoteImageExportDialog)
    return await requestNoteImageExport(note, options)
  } catch (error) {
    console.error('导出图片失败:', error)
    return false
  }
}
