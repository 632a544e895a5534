import { FileImage, FileText, FileType, FileType2, type LucideIcon, Printer } from 'lucide-react'
import { type TextKey, t } from '@/i18n'
import { isNativeApp } from '@/platform/nativeApp'
import { loadCode } from '@/shell/feedback'
import type { ExportFormat } from '../exportNote'
import type { CommandNote, NoteCommand } from './command'

const formats: readonly [format: ExportFormat, label: TextKey, name: string, icon: LucideIcon][] = [
  ['md', 'noteList.exportAsMarkdown', 'Markdown', FileText],
  ['pdf', 'noteList.exportAsPDF', 'PDF', FileType],
  ['png', 'note.exportAsPng', 'PNG', FileImage],
  ['jpg', 'note.exportAsJpg', 'JPG', FileImage],
  ['docx', 'noteList.exportAsWord', 'Word', FileType2],
]

/** Whoever may only read takes nothing away. */
export const mayExport = ([note]: readonly CommandNote[]) =>
  note !== undefined && note.mayDownload !== false && note.isTrashed !== 1

export const loadExports = () => loadCode(() => import('../exportNote'))

const exportCommand = (
  id: string,
  [format, key, name, Icon]: (typeof formats)[number],
  isTree: boolean,
): NoteCommand => ({
  id,
  label: () => (isTree ? name : t(key)),
  icon: () => <Icon />,
  isOffered: mayExport,
  async run(_, [note]) {
    if (note) await (await loadExports())?.exportNote(note, format, isTree)
  },
})

/** For the menus of the open note. */
export const printNote: NoteCommand = {
  id: 'print_note',
  label: () => t('note.print'),
  icon: () => <Printer />,
  // A phone app's web view has no print dialog, and says nothing of it.
  isOffered: (notes) => !isNativeApp() && mayExport(notes),
  async run(_, [note]) {
    if (note) await (await loadExports())?.printNote(note)
  },
}

const ofList = formats.map((format) => exportCommand(`export_${format[0]}`, format, false))
const ofTree = formats.map((format) => exportCommand(`export_note_${format[0]}`, format, true))

/** One command for each format, in the words of the list and of the tree. */
export const exportCommands: readonly NoteCommand[] = [...ofList, ...ofTree]

export const exportIdsOfList = ofList.map(({ id }) => id)
/** For the menus of the open note. */
export const exportsOfOpenNote = ofList.filter(({ id }) => /png|jpg|docx/.test(id))

export const exportIdsOfTree = ofTree.map(({ id }) => id)
