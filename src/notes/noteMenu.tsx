import { ArchiveRestore, FolderInput, Lock, LockOpen, Pencil, Pin, PinOff, Star, StarOff, Trash2 } from 'lucide-react'
import type { NoteListItem } from '@/api/records'
import { t } from '@/i18n'
import type { ContextMenuItem } from '@/ui/ContextMenu'

const line = (id: string): ContextMenuItem => ({ id, label: '', separator: true })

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
  const [isPinned, isFavorite, isLocked] = [note.isPinned === 1, note.isFavorite === 1, note.isLocked === 1]
  const isFixed = isLocked && !isBulk
  const rename = { id: 'rename', label: t('fixed.notes.rename.action'), icon: <Pencil />, disabled: isFixed }
  return [
    ...(isBulk ? [] : [rename, line('after-rename')]),
    { id: 'toggle_pin', label: t(isPinned ? 'noteList.unpin' : 'noteList.pin'), icon: isPinned ? <PinOff /> : <Pin /> },
    {
      id: 'toggle_fav',
      label: t(isFavorite ? 'noteList.unfavorite' : 'noteList.favorite'),
      icon: isFavorite ? <StarOff /> : <Star />,
    },
    {
      id: 'toggle_lock',
      label: t(isLocked ? 'noteList.unlock' : 'noteList.lock'),
      icon: isLocked ? <LockOpen /> : <Lock />,
    },
    line('before-move'),
    {
      id: 'move',
      label: isBulk ? t('noteList.moveNotesTitle', { count: bulkCount }) : t('noteList.moveTo'),
      icon: <FolderInput />,
      disabled: isFixed,
    },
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
