import { type ComponentType, type ReactNode, useMemo, useState } from 'react'
import { filterUnlockedBranches, isNodeUnlocked } from '@/api/folderUnlock'
import { notifyKnowledgeTreeChanged } from '@/notes/refreshSpace'
import { useContextMenu } from '@/shell/store'
import { lazyDialog } from '@/ui/lazyComponent'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { groupTreeChildren, type KnowledgeTreeNode, type NewPlaces } from './model'
import { type CreateMenuRequest, TreeCreateMenu } from './TreeCreateMenu'
import type { TreeRowHandlers } from './TreeRow'
import type { TreeState } from './treeStore'
import { type TreeActions, useTreeActions } from './useTreeActions'
import { type TreeVariant, useTreeNodes, useTreeSurfaceActive, useUnlockedFolderIds } from './useTreeNodes'
import type { NewNodeEntry } from './withoutServer'

export interface TreeViewProps {
  variant: TreeVariant
  className?: string
  isActive: boolean
  tree: TreeState
  /** Nodes that aren't below a locked folder. */
  visible: readonly KnowledgeTreeNode[]
  unlocked: ReadonlySet<string>
  filter: string
  /** Nodes that are being named or created. */
  newNodes: readonly NewNodeEntry[]
  newPlaces: NewPlaces
  actions: TreeActions
  handlers: TreeRowHandlers
  rowHeight: number
  onCreateAtRoot(anchor: DOMRect): void
  /** The move panel, which covers the tree. */
  children?: ReactNode
}

interface TreeHostProps {
  variant: TreeVariant
  className?: string
  /** Defaults to the kit's height for this pointer. */
  rowHeight?: number
  View: ComponentType<TreeViewProps>
  /** The view shows one level at a time. */
  byLevel?: boolean
}

const FolderPasswordDialog = lazyDialog(async () => (await import('./FolderPasswordDialog')).FolderPasswordDialog)
const NodePermissionsDialog = lazyDialog(async () => (await import('./NodePermissionsDialog')).NodePermissionsDialog)

const TreeNodeMenuHost = lazyDialog(async () => (await import('./TreeNodeMenuHost')).TreeNodeMenuHost)
const TreeMovePanel = lazyDialog(async () => (await import('./TreeMovePanel')).TreeMovePanel)

/** A view of the content tree with its menus, the move panel and dialogs. */
export function TreeHost({ variant, className, rowHeight: ownHeight, View, byLevel = false }: TreeHostProps) {
  const isActive = useTreeSurfaceActive(variant)
  const tree = useTreeNodes(isActive)
  const unlocked = useUnlockedFolderIds()
  const { actions, filter, newNodes, newPlaces, moving, membersOf, password } = useTreeActions(variant)
  const kitHeight = useMediaQuery('(pointer: coarse)') ? 38 : 28
  const rowHeight = ownHeight ?? kitHeight

  const { menu, menuRef, openMenuAt, closeMenu } = useContextMenu()
  const createMenu = useContextMenu()
  const [createRequest, setCreateRequest] = useState<CreateMenuRequest | null>(null)
  const openCreateMenuAt = createMenu.openMenuAt

  const handlers = useMemo((): TreeRowHandlers & { createAtRoot(anchor: DOMRect): void } => {
    const openCreateMenu = (parentId: string | null, anchor: DOMRect) => {
      setCreateRequest({ parentId, anchor })
      openCreateMenuAt(anchor.left, anchor.bottom, parentId ?? '', 'knowledge-node-create')
    }
    return {
      open: actions.open,
      toggle: actions.toggle,
      openCreateMenu: (node, anchor) => openCreateMenu(node.id, anchor),
      openMenuAt: (x, y, node) => openMenuAt(x, y, node.id, 'knowledge-node'),
      createAtRoot: (anchor) => openCreateMenu(null, anchor),
    }
  }, [actions, openMenuAt, openCreateMenuAt])

  const visible = useMemo(() => filterUnlockedBranches(tree.nodes, unlocked), [tree.nodes, unlocked])
  const find = (id: string | null) => visible.find((node) => node.id === id)
  return (
    <>
      <View
        variant={variant}
        isActive={isActive}
        tree={tree}
        visible={visible}
        unlocked={unlocked}
        filter={filter}
        newNodes={newNodes}
        newPlaces={newPlaces}
        actions={actions}
        handlers={handlers}
        rowHeight={rowHeight}
        onCreateAtRoot={handlers.createAtRoot}
        className={className}
      >
        {moving && (
          <TreeMovePanel
            node={moving}
            accessible={visible.filter((node) => isNodeUnlocked(node, unlocked))}
            grouping={groupTreeChildren(tree.nodes)}
            rowHeight={rowHeight}
            byPath={byLevel}
            onClose={() => actions.setMoving(null)}
            onMove={async (parentId) => {
              if (parentId === moving.parentId || (await actions.move(moving, parentId))) actions.setMoving(null)
            }}
          />
        )}
      </View>
      <TreeNodeMenuHost
        open={menu.isOpen}
        menu={menu}
        menuRef={menuRef}
        node={find(menu.targetId)}
        onClose={closeMenu}
        actions={actions}
      />
      <TreeCreateMenu
        menu={createMenu.menu.isOpen ? createRequest : null}
        menuRef={createMenu.menuRef}
        onCreate={(parentId, kind) => {
          createMenu.closeMenu()
          const parent = parentId === null ? null : find(parentId)
          if (parent !== undefined) actions.startCreate(parent, kind)
        }}
        onImport={(parentId, kind) => {
          createMenu.closeMenu()
          const parent = parentId === null ? null : find(parentId)
          if (parent !== undefined) void actions.importInto(parent, kind)
        }}
      />
      {membersOf && (
        <NodePermissionsDialog
          node={membersOf}
          onClose={() => actions.setMembersOf(null)}
          onChanged={(reason) => notifyKnowledgeTreeChanged(reason)}
        />
      )}
      {password && (
        <FolderPasswordDialog
          node={password.node}
          mode={password.mode}
          onClose={() => actions.setPassword(null)}
          onUnlocked={(id, token) => actions.unlocked(id, token, password.afterwards)}
          onChanged={actions.passwordChanged}
        />
      )}
    </>
  )
}
