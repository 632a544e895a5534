/*
 * Builds the menu commands that print a note or export it to a file. One table of formats feeds
 * two families of commands, with the ids `export_…` for lists and `export_note_…` for the tree.
 * Commands look at the first note only, both when they are offered and when they run, and they
 * load the code that does the work at that moment.
 */
import { FileImage, FileText, FileType, FileType2, type LucideIcon, Printer } from 'lucide-react'
import { rightsOn } from '@/api/records'
import { t } from '@/i18n'
import { isNativeApp } from '@/platform/nativeApp'
import { loadCode } from '@/shell/feedback'
import type { ExportFormat } from '../exportNote'
import type { CommandNote, NoteCommand } from './command'

interface FormatEntry {
  format: ExportFormat
  name: string
  icon: LucideIcon
  isLeftOutOfOpenNote?: true
}

/** Export formats in the order of the menus. `../exportNote.ts` writes them with the modules in `src/export/`. */
const formats = [
  { format: 'md', name: 'Markdown', icon: FileText, isLeftOutOfOpenNote: true },
  { format: 'pdf', name: 'PDF', icon: FileType, isLeftOutOfOpenNote: true },
  { format: 'png', name: 'PNG', icon: FileImage },
  { format: 'jpg', name: 'JPG', icon: FileImage },
  { format: 'docx', name: 'Word', icon: FileType2 },
] as const satisfies readonly FormatEntry[]

/**
 * The import sits inside the function, so the export code is fetched on use and not with the
 * menus. The result can be empty, so callers use `?.` and then do nothing.
 */
export const loadExports = () => loadCode(() => import('../exportNote'))

/** For the menus of the open note. */
export const printNote: NoteCommand = {
  id: 'print_note',
  label: () => t('note.print'),
  icon: () => <Printer />,
  // The web view of phone apps has no print dialog and reports no error.
  isOffered: (notes) => !isNativeApp() && mayExport(notes),
  async run(_, [note]) {
    if (note) await (await loadExports())?.printNote(note)
  },
}

/**
 * An empty selection gives `undefined` here, so nothing is offered.
 */
function mayExport([note]: readonly CommandNote[]): boolean {
  return note !== undefined && rightsOn(note).mayDownload && !note.isTrashed
}

const toListCommand = (entry: (typeof formats)[number]) => toCommand(`export_${entry.format}`, entry, false)

/**
 * For `pdf`, the list gets `export_pdf` and the tree `export_note_pdf`. `isInTree` also picks the
 * short label and is passed on to `exportNote`.
 */
function toCommand(id: string, { format, name, icon: Icon }: (typeof formats)[number], isInTree: boolean): NoteCommand {
  return {
    id,
    label: () => (isInTree ? name : t('noteList.exportAs', { name })),
    icon: () => <Icon />,
    isOffered: mayExport,
    async run(_, [note]) {
      if (note) await (await loadExports())?.exportNote(note, format, isInTree)
    },
  }
}

const listCommands = formats.map(toListCommand)
const treeCommands = formats.map((entry) => toCommand(`export_note_${entry.format}`, entry, true))
export const exportCommands: readonly NoteCommand[] = [...listCommands, ...treeCommands]
export const listExportIds = listCommands.map(({ id }) => id)
/**
 * The test is for the presence of the key, which leaves PNG, JPG and Word. Their ids equal those
 * of the list commands, so a lookup by id finds the same action.
 */
export const openNoteExports = formats.filter((entry) => !('isLeftOutOfOpenNote' in entry)).map(toListCommand)
export const treeExportIds = treeCommands.map(({ id }) => id)
