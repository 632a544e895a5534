import { ArchiveRestore, Download, FolderInput, Pencil, Trash2 } from 'lucide-react'
import { type NoteListItem, rightsOn } from '@/api/records'
import { t } from '@/i18n'
import type { ContextMenuItem } from '@/ui/ContextMenu'
import { noteCommandItems } from './commands'
import { exportIdsOfList } from './commands/exports'

const noteCommandsOfList = ['toggle_pin', 'toggle_favorite', 'toggle_lock']

/** The context menu of a note. `selected` holds all notes that it applies to. */
export function buildNoteContextMenuItems(
  note: NoteListItem,
  isInTrash: boolean,
  selected: readonly NoteListItem[] = [note],
): ContextMenuItem[] {
  if (isInTrash) {
    const disabled = !rightsOn(note).mayMove
    return [
      { id: 'restore', label: t('noteList.restoreNote'), icon: <ArchiveRestore />, disabled },
      line('before-delete'),
      { id: 'delete_permanent', label: t('noteList.permanentDelete'), icon: <Trash2 />, danger: true, disabled },
    ]
  }
  const bulkCount = selected.length
  const isBulk = bulkCount > 1
  const isFixed = !selected.some(isMovable)
  const rename = {
    id: 'rename',
    label: t('notes.rename.action'),
    icon: <Pencil />,
    disabled: !!note.isLocked || !rightsOn(note).mayWrite,
  }
  const formats = isBulk ? [] : noteCommandItems(exportIdsOfList, [note])
  const exports = { id: 'export_submenu', label: t('noteList.export'), icon: <Download />, children: formats }
  return [
    ...(isBulk ? [] : [...noteCommandItems(['set_icon'], [note]), rename, line('after-rename')]),
    ...noteCommandItems(noteCommandsOfList, [note]),
    line('before-move'),
    {
      id: 'move',
      label: isBulk ? t('noteList.moveNotesTitle', { count: bulkCount }) : t('noteList.moveTo'),
      icon: <FolderInput />,
      disabled: isFixed,
    },
    ...(formats.length > 0 ? [exports] : []),
    line('before-trash'),
    {
      id: 'trash',
      label: `${t('noteList.moveToTrash')}${isBulk ? ` (${bulkCount})` : ''}`,
      icon: <Trash2 />,
      danger: true,
      disabled: isFixed,
    },
  ]
}

/** Whether the user can move the note: it must not be locked. */
export const isMovable = (note: NoteListItem): boolean => !note.isLocked && rightsOn(note).mayMove

const line = (id: string): ContextMenuItem => ({ id, label: '', separator: true })
