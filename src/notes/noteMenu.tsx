import { ArchiveRestore, Download, FolderInput, Pencil, Trash2 } from 'lucide-react'
import { isWritableNote, type NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import type { ContextMenuItem } from '@/ui/ContextMenu'
import { noteCommandItems } from './commands'
import { exportIdsOfList } from './commands/exports'

const noteCommandsOfList = ['toggle_pin', 'toggle_favorite', 'toggle_lock']

/** `bulkCount`: how many notes the menu is about when several are selected, else 1. */
export function buildNoteContextMenuItems(
  note: NoteListItem,
  isInTrash: boolean,
  bulkCount: number,
): ContextMenuItem[] {
  if (isInTrash) {
    return [
      { id: 'restore', label: t('noteList.restoreNote'), icon: <ArchiveRestore /> },
      line('before-delete'),
      { id: 'delete_permanent', label: t('noteList.permanentDelete'), icon: <Trash2 />, danger: true },
    ]
  }
  const isBulk = bulkCount > 1
  const isFixed = (!!note.isLocked || !isWritableNote(note)) && !isBulk
  const rename = { id: 'rename', label: t('notes.rename.action'), icon: <Pencil />, disabled: isFixed }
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

const line = (id: string): ContextMenuItem => ({ id, label: '', separator: true })
