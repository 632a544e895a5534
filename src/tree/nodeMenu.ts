/*
 * Builds the context menu of a tree node from its kind, its capabilities and, for documents, the
 * loaded note. Entries are first collected in named groups, with `false` for those that do not
 * apply, and then joined into one list with separators. Entries that a user has no right to are
 * left out, while those that are blocked for the moment, by a lock or by loading, are shown
 * disabled.
 */
import type { Note } from '@/api/records'
import { type TextIn, t } from '@/i18n'
import { getNoteCommandItems } from '@/notes/commands'
import { treeExportIds } from '@/notes/commands/exports'
import type { ContextMenuItem } from '@/ui/ContextMenu'
import { isSharedRoot, type KnowledgeTreeNode } from './model'
import './texts'

/**
 * `getShortLabelKey` must know each id listed here, because it labels any other one as a format
 * conversion.
 */
const noteCommandIds = ['toggle_pin', 'toggle_favorite', 'toggle_lock', 'convert_format']
/**
 * Used while the note is null. With all fields undefined, the labels read as for a note that is
 * not pinned, favorite, locked or Markdown.
 */
const loadingNote = {} as Note

/** A short label, since the menu shows the note's name above. */
function getShortLabelKey(id: string, { isPinned, isFavorite, isLocked, contentFormat }: Note): TextIn<'tree.menu'> {
  if (id === 'toggle_pin') return isPinned ? 'unpin' : 'pin'
  if (id === 'toggle_favorite') return isFavorite ? 'unfavorite' : 'favorite'
  if (id === 'toggle_lock') return isLocked ? 'unlock' : 'lock'
  return contentFormat === 'markdown' ? 'toRichText' : 'toMarkdown'
}

/** The entries of a node's menu. Those that depend on the note stay disabled until it has loaded. */
export function buildTreeNodeMenu(node: KnowledgeTreeNode, note: Note | null): ContextMenuItem[] {
  const { canCreate, canEdit, canManageMembers, canMove, canDelete, canDownload, canReshare } = node.access.capabilities
  const isNote = node.resourceType === 'note'
  const isOwn = !node.sharedRootId

  // The id doubles as the key of the label. Overrides come last and can replace both.
  function item(id: TextIn<'tree.menu'>, overrides: Partial<ContextMenuItem> = {}): ContextMenuItem {
    return {
      id,
      label: t(`tree.menu.${id}`),
      ...overrides,
    }
  }

  // The order of the keys is the order of the menu, and each key becomes the id of the separator
  // above its group. A lock disables renaming, moving and deleting a note. Deleting also waits
  // until the note has loaded, since its lock is unknown before that.
  const groups: Record<string, (ContextMenuItem | false)[]> = {
    'sep-open': isNote ? [item('open'), item('split_right'), item('split_down')] : [],
    'sep-create': [
      canCreate &&
        item('create', {
          children: [item('new_note'), item('new_markdown'), item('new_folder')],
        }),
      canCreate &&
        item('import', {
          children: [item('import_markdown'), item('import_word'), item('import_url')],
        }),
    ],
    'sep-note-flags':
      isNote && isOwn && canEdit
        ? getNoteCommandItems(noteCommandIds, [note ?? loadingNote]).map((entry) => ({
            ...entry,
            label: t(`tree.menu.${getShortLabelKey(entry.id, note ?? loadingNote)}`),
            disabled: !note || entry.disabled,
          }))
        : [],
    'sep-manage': [
      !isNote && canEdit && item('change_icon'),
      !isNote &&
        canManageMembers && {
          id: 'folder_password',
          label: t(`tree.menu.${node.isPasswordProtected ? 'changePassword' : 'setPassword'}`),
        },
      canEdit && item('rename', { disabled: !!note?.isLocked }),
      isNote && canReshare && item('share_note'),
      !isNote && (canReshare || canManageMembers) && item('share'),
      canMove && isOwn && item('move', { disabled: !!note?.isLocked }),
      canManageMembers && item('permissions'),
    ],
    'sep-export': [
      canDownload && !isNote && item('export_folder'),
      canDownload &&
        isNote &&
        item('export_note', { children: getNoteCommandItems(treeExportIds, [note ?? loadingNote]) }),
    ],
    'sep-delete': [
      isSharedRoot(node) && item('leave'),
      canDelete && item('delete', { danger: true, disabled: isNote && (!note || !!note.isLocked) }),
    ],
  }

  // A separator is added only between two groups that have entries, so the menu neither starts nor
  // ends with one. For an own folder the first group is empty, and the list starts with `create`.
  const items: ContextMenuItem[] = []
  for (const [id, group] of Object.entries(groups)) {
    const present = group.filter((entry): entry is ContextMenuItem => !!entry)
    if (present.length > 0 && items.length > 0) items.push({ id, label: '', separator: true })
    items.push(...present)
  }
  return items
}
