/*
 * Builds the entries of a note's context menu as data. Notes in the trash can be restored or
 * deleted for good; other notes get entries from the shared commands, mixed with renaming, moving
 * and trashing. With several notes selected, the entries for a single note are left out and the
 * labels of moving and trashing show the count.
 */
import { ArchiveRestore, Download, FolderInput, Pencil, Trash2 } from 'lucide-react'
import { type NoteListItem, rightsOn } from '@/api/records'
import { t } from '@/i18n'
import type { ContextMenuItem } from '@/ui/ContextMenu'
import { getNoteCommandItems } from './commands'
import { listExportIds } from './commands/exports'

const toggleCommandIds = ['toggle_pin', 'toggle_favorite', 'toggle_lock']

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
      separatorItem('before-delete'),
      { id: 'delete_permanent', label: t('noteList.permanentDelete'), icon: <Trash2 />, danger: true, disabled },
    ]
  }
  const bulkCount = selected.length
  const isBulk = bulkCount > 1
  // One movable note is enough: with three notes selected and two of them locked, moving and
  // trashing stay enabled.
  const isMoveDisabled = !selected.some(isMovable)
  const rename = {
    id: 'rename',
    label: t('notes.rename.action'),
    icon: <Pencil />,
    disabled: !!note.isLocked || !rightsOn(note).mayWrite,
  }
  // For several notes this stays empty, which also removes the submenu below.
  const exportItems = isBulk ? [] : getNoteCommandItems(listExportIds, [note])
  const exportSubmenu = { id: 'export_submenu', label: t('noteList.export'), icon: <Download />, children: exportItems }
  return [
    ...(isBulk ? [] : [...getNoteCommandItems(['set_icon'], [note]), rename, separatorItem('after-rename')]),
    ...getNoteCommandItems(toggleCommandIds, [note]),
    separatorItem('before-move'),
    {
      id: 'move',
      label: isBulk ? t('noteList.moveNotesTitle', { count: bulkCount }) : t('noteList.moveTo'),
      icon: <FolderInput />,
      disabled: isMoveDisabled,
    },
    ...(exportItems.length > 0 ? [exportSubmenu] : []),
    separatorItem('before-trash'),
    {
      id: 'trash',
      label: `${t('noteList.moveToTrash')}${isBulk ? ` (${bulkCount})` : ''}`,
      icon: <Trash2 />,
      danger: true,
      disabled: isMoveDisabled,
    },
  ]
}

/**
 * A lock blocks moving even for users with the right to move, and thereby also the trash entry
 * above.
 */
export const isMovable = (note: NoteListItem): boolean => !note.isLocked && rightsOn(note).mayMove

const separatorItem = (id: string): ContextMenuItem => ({ id, label: '', separator: true })
