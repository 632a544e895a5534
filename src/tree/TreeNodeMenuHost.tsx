/*
 * Shows the context menu of a tree node and carries out the chosen entry. The entries are built
 * from the node and, for notes, from the full note, which is loaded when the menu opens; until it
 * arrives the menu is built without it. A chosen id is first offered to the note commands and, if
 * they don't take it, goes through a chain of comparisons that calls the tree actions, announces
 * an event or starts an export. The emoji picker lives here too, as it has to outlast the menu.
 */
import {
  Download,
  File,
  FileCode,
  FilePlus,
  FileText,
  FileUp,
  Folder,
  FolderInput,
  KeyRound,
  Link,
  LogOut,
  type LucideIcon,
  Pencil,
  Plus,
  Share2,
  SmilePlus,
  SquareSplitHorizontal,
  SquareSplitVertical,
  Trash2,
  Users,
} from 'lucide-react'
import { type RefObject, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { announce } from '@/lib/events'
import { runNoteCommand, useNoteContext } from '@/notes/commands'
import { loadExports } from '@/notes/commands/exports'
import type { ContextMenuState } from '@/shell/store'
import { ContextMenu, type ContextMenuItem } from '@/ui/ContextMenu'
import { lazyDialog } from '@/ui/lazyComponent'
import { collectDescendantIds, groupTreeChildren, type KnowledgeTreeNode, type NodeKind } from './model'
import { buildTreeNodeMenu } from './nodeMenu'
import { nodeTitle } from './nodeTitle'
import { treeStore } from './treeStore'
import type { TreeActions } from './useTreeActions'

interface TreeNodeMenuHostProps {
  open: boolean
  menu: Pick<ContextMenuState, 'x' | 'y'>
  menuRef: RefObject<HTMLDivElement | null>
  node: KnowledgeTreeNode | undefined
  onClose(): void
  actions: TreeActions
}

/**
 * Keyed by the ids that buildTreeNodeMenu gives its entries. An id without an entry here keeps the
 * icon it came with.
 */
const icons: Record<string, LucideIcon> = {
  open: File,
  split_right: SquareSplitHorizontal,
  split_down: SquareSplitVertical,
  create: Plus,
  new_note: FilePlus,
  new_markdown: FileCode,
  new_folder: Folder,
  import: FileUp,
  import_markdown: FileCode,
  import_word: FileText,
  import_url: Link,
  folder_password: KeyRound,
  change_icon: SmilePlus,
  rename: Pencil,
  share_note: Share2,
  share: Share2,
  move: FolderInput,
  permissions: Users,
  export_folder: Download,
  export_note: Download,
  leave: LogOut,
  delete: Trash2,
}

/**
 * Also decides whether an id is a create command: runMenuItem starts creating when the lookup
 * finds a kind.
 */
const newKinds: Record<string, NodeKind> = { new_note: 'note', new_markdown: 'markdown', new_folder: 'folder' }
const EmojiPicker = lazyDialog(async () => (await import('@/ui/EmojiPicker')).EmojiPicker)

export function TreeNodeMenuHost({ open, menu, menuRef, node, onClose, actions }: TreeNodeMenuHostProps) {
  const { t } = useTranslation()
  // Passing undefined while the menu is closed, or for nodes that aren't notes, avoids a request
  // and clears the note loaded before.
  const note = useLoadedNote(open && node?.resourceType === 'note' ? node.resourceId : undefined)
  const context = useNoteContext()
  // Keeps its own node and position, because the menu is closed before the picker opens and its
  // node prop may change from then on.
  const [iconPicker, setIconPicker] = useState<{ node: KnowledgeTreeNode; top: number; left: number } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: t changes with the language, which the labels follow
  const items = useMemo(() => (node ? buildTreeNodeMenu(node, note).map(withIcon) : []), [node, note, t])

  const runMenuItem = (id: string) => {
    // Closes first, so the menu is gone before a dialog or picker appears. The node and note of
    // this render stay available in the closure.
    onClose()
    if (!node) return
    const kind = newKinds[id]
    // Exports load the note themselves.
    const commandNote = note ?? (id.startsWith('export_note_') && ({ id: node.resourceId, title: node.title } as Note))
    // A truthy result means the command was handled. Otherwise the id falls through to the tree's
    // own entries. For exports the stand-by note has just an id and a title, enough to start
    // without waiting for the loaded one.
    if (commandNote && runNoteCommand(id, context, [commandNote])) return
    const isLocked = !actions.isUnlocked(node)
    // For a locked folder these two ask for the password instead of acting. This has to come
    // before the branches for delete and export_folder further down, which don't check the lock.
    // The request carries no onUnlocked callback, so unlocking doesn't go on to delete or export.
    if (isLocked && (id === 'delete' || id === 'export_folder')) actions.setPasswordRequest({ node, mode: 'unlock' })
    else if (kind) actions.startCreate(node, kind)
    else if (id === 'import_markdown') void actions.importInto(node, 'markdown')
    else if (id === 'import_word') void actions.importInto(node, 'word')
    else if (id === 'import_url') void actions.importInto(node, 'article')
    else if (id === 'open') actions.open(node)
    else if (id === 'split_right') actions.openBeside(node, 'right')
    else if (id === 'split_down') actions.openBeside(node, 'down')
    else if (id === 'change_icon') setIconPicker({ node, top: menu.y, left: menu.x })
    else if (id === 'rename') void actions.rename(node)
    else if (id === 'share_note') announce('sorna:share-note', { noteId: node.resourceId, noteTitle: nodeTitle(node) })
    else if (id === 'share') announce('sorna:share-notebook', toNotebook(node))
    else if (id === 'move') actions.setNodeToMove(node)
    else if (id === 'permissions') actions.setPermissionsNode(node)
    else if (id === 'folder_password') actions.setPasswordRequest({ node, mode: 'manage' })
    else if (id === 'export_folder') void exportFolder(node)
    else if (id === 'leave') void actions.leave(node)
    else if (id === 'delete') void actions.remove(node)
  }
  return (
    <>
      <ContextMenu
        open={open && node !== undefined && items.length > 0}
        x={menu.x}
        y={menu.y}
        menuRef={menuRef}
        items={items}
        header={node && nodeTitle(node)}
        onAction={runMenuItem}
      />
      {iconPicker && (
        <EmojiPicker
          currentIcon={iconPicker.node.icon || '📁'}
          position={iconPicker}
          onSelect={(icon) => void actions.changeIcon(iconPicker.node, icon)}
          onClose={() => setIconPicker(null)}
        />
      )}
    </>
  )
}

/**
 * Returns copies and goes through submenus recursively, so nested entries such as import_word get
 * their icons as well.
 */
function withIcon(item: ContextMenuItem): ContextMenuItem {
  const Icon = icons[item.id]
  return { ...item, icon: Icon ? <Icon className="size-3.5" /> : item.icon, children: item.children?.map(withIcon) }
}

function toNotebook({ resourceId: id, title: name, icon, sharedRootId }: KnowledgeTreeNode): {
  id: string
  name: string
  icon: string
  workspaceId: string | null
} {
  // A folder that is shared with the user, or any folder in the personal workspace, gets null; the
  // rest get the id of the current workspace. The condition reads as (shared or personal) ? null :
  // workspaceId.
  const workspaceId = getCurrentWorkspace()
  return { id, name, icon, workspaceId: sharedRootId || workspaceId === personalWorkspace ? null : workspaceId }
}

async function exportFolder(node: KnowledgeTreeNode): Promise<void> {
  // Reads the store at the moment of exporting instead of taking nodes from a render.
  const { nodes } = treeStore.get()
  const descendantIds = collectDescendantIds(node.id, groupTreeChildren(nodes))
  // The folder itself and the notebooks at any depth below it; notes are left out. For a folder A
  // that holds a notebook B and a note, the sets describe A and B. If the exports module isn't
  // available, nothing happens.
  const exportedFolders = nodes.filter(
    (other) => other === node || (descendantIds.has(other.id) && other.resourceType === 'notebook'),
  )
  await (await loadExports())?.exportFolder({
    notebookId: node.resourceId,
    notebookName: node.title,
    descendantNotebookIds: new Set(exportedFolders.map(({ resourceId }) => resourceId)),
    descendantNotebookNames: new Set(exportedFolders.map(({ title }) => title)),
  })
}

/**
 * Loads a note for as long as an id is given. Returns null before the answer arrives and after a
 * failed request.
 */
function useLoadedNote(noteId: string | undefined): Note | null {
  const [note, setNote] = useState<Note | null>(null)
  useEffect(() => {
    if (!noteId) return
    // Set to false on cleanup, so a slow answer for an earlier note can't replace the current one.
    let isCurrent = true
    api.getNote(noteId).then(
      (loaded) => isCurrent && setNote(loaded),
      () => {}, // entries that need the note stay disabled
    )
    return () => {
      isCurrent = false
      // Without this, the menu of the next note would briefly be built from the previous one.
      setNote(null)
    }
  }, [noteId])

  return note
}
