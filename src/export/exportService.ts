/** Everything that makes files of notes. Loaded on first use, and ahead, so that it works without the server, too. */
import './texts'

export { inlineRemoteImages } from './assets'
export { exportNotebook, type NotebookExport } from './folder'
export { drawFormula } from './formula'
export { exportNoteAsImage, exportSingleNoteAsImage } from './image'
export { exportSingleNote } from './note'
export { noteContentToExportHtml } from './noteText'
export { exportSingleNoteAsPDF } from './pdf'
export { printNote } from './print'
export { exportAllNotes } from './space'
