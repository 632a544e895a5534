/*
 * Connects one tree view with its data, its actions and the menus and dialogs around it. The view
 * is passed in as a component and gets nodes, filter and handlers as props, so layouts can differ
 * while the logic stays here. Rows report through the handlers, which open one of two context
 * menus; a menu choice then calls an action. Some actions set a node or a request in the state of
 * useTreeActions, and a panel or dialog is mounted for as long as that value is set. Its onClose
 * sets the value back to null.
 */
import { type ComponentType, type ReactNode, useMemo, useState } from 'react'
import { filterUnlockedBranches, isNodeUnlocked } from '@/api/folderUnlock'
import { notifyKnowledgeTreeChanged } from '@/notes/refreshSpace'
import { useContextMenu } from '@/shell/store'
import { lazyDialog } from '@/ui/lazyComponent'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { groupTreeChildren, type KnowledgeTreeNode, type NewIdsByParent } from './model'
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
  visibleNodes: readonly KnowledgeTreeNode[]
  /**
   * Needed besides visibleNodes because a locked folder is itself visible; this set tells whether
   * it is open.
   */
  unlockedIds: ReadonlySet<string>
  filter: string
  /** Nodes that are being named or created. */
  newNodes: readonly NewNodeEntry[]
  newIdsByParent: NewIdsByParent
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

/**
 * The module is imported on demand, so the tree can render without waiting for the code of its
 * dialogs and menus.
 */
const FolderPasswordDialog = lazyDialog(async () => (await import('./FolderPasswordDialog')).FolderPasswordDialog)
const NodePermissionsDialog = lazyDialog(async () => (await import('./NodePermissionsDialog')).NodePermissionsDialog)

const TreeNodeMenuHost = lazyDialog(async () => (await import('./TreeNodeMenuHost')).TreeNodeMenuHost)
const TreeMovePanel = lazyDialog(async () => (await import('./TreeMovePanel')).TreeMovePanel)

export function TreeHost({ variant, className, rowHeight: customHeight, View, byLevel = false }: TreeHostProps) {
  const isActive = useTreeSurfaceActive(variant)
  const tree = useTreeNodes(isActive)
  const unlockedIds = useUnlockedFolderIds()
  // nodeToMove, permissionsNode and passwordRequest act as open flags for the panel and the
  // dialogs below. A password request can also carry an onUnlocked callback, which is passed on
  // together with the token once the folder is unlocked.
  const { actions, filter, newNodes, newIdsByParent, nodeToMove, permissionsNode, passwordRequest } =
    useTreeActions(variant)
  // Touch gets 38 pixels and a mouse 28, unless the caller sets a height.
  const defaultHeight = useMediaQuery('(pointer: coarse)') ? 38 : 28
  const rowHeight = customHeight ?? defaultHeight

  // Two separate menu states: this one for the entries of an existing node, the next for creating
  // and importing.
  const { menu, menuRef, openMenuAt, closeMenu } = useContextMenu()
  const createMenu = useContextMenu()
  // Holds the parent and the button's box, which the create menu needs for its own placement. It
  // isn't cleared on closing, so whether the menu shows depends on createMenu.menu.isOpen.
  const [createRequest, setCreateRequest] = useState<CreateMenuRequest | null>(null)
  const openCreateMenuAt = createMenu.openMenuAt

  // Rows are memoized and compare this object by identity. Building it anew on each render would
  // make them all render again, so it may depend on nothing that changes often.
  const handlers = useMemo((): TreeRowHandlers & { createAtRoot(anchor: DOMRect): void } => {
    const openCreateMenu = (parentId: string | null, anchor: DOMRect) => {
      // The request has to be set along with opening: the menu renders from it, and without it an
      // earlier parent would be used.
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

  // Drops what lies below locked folders but keeps the locked folders themselves. The move panel
  // therefore filters once more with isNodeUnlocked, since a locked folder can't be a target.
  const visibleNodes = useMemo(() => filterUnlockedBranches(tree.nodes, unlockedIds), [tree.nodes, unlockedIds])
  // Gives undefined if the node has gone or is now below a locked folder. The menus look nodes up
  // by id on each render, so they work with the current node rather than the one that was clicked.
  const findVisibleNode = (id: string | null) => visibleNodes.find((node) => node.id === id)
  return (
    <>
      <View
        variant={variant}
        isActive={isActive}
        tree={tree}
        visibleNodes={visibleNodes}
        unlockedIds={unlockedIds}
        filter={filter}
        newNodes={newNodes}
        newIdsByParent={newIdsByParent}
        actions={actions}
        handlers={handlers}
        rowHeight={rowHeight}
        onCreateAtRoot={handlers.createAtRoot}
        className={className}
      >
        {nodeToMove && (
          <TreeMovePanel
            node={nodeToMove}
            accessibleNodes={visibleNodes.filter((node) => isNodeUnlocked(node, unlockedIds))}
            childrenByParent={groupTreeChildren(tree.nodes)}
            rowHeight={rowHeight}
            byPath={byLevel}
            onClose={() => actions.setNodeToMove(null)}
            onMove={async (parentId) => {
              // Choosing the present parent closes the panel without calling move. Otherwise it
              // closes if move reports success; after a failure it stays open for another choice.
              if (parentId === nodeToMove.parentId || (await actions.move(nodeToMove, parentId)))
                actions.setNodeToMove(null)
            }}
          />
        )}
      </View>
      <TreeNodeMenuHost
        open={menu.isOpen}
        menu={menu}
        menuRef={menuRef}
        node={findVisibleNode(menu.targetId)}
        onClose={closeMenu}
        actions={actions}
      />
      <TreeCreateMenu
        menu={createMenu.menu.isOpen ? createRequest : null}
        menuRef={createMenu.menuRef}
        onCreate={(parentId, kind) => {
          createMenu.closeMenu()
          // null means the root and is a valid parent, while undefined means that the parent is no
          // longer visible. The check must be against undefined: a plain truthiness test would
          // also block creating at the root.
          const parent = parentId === null ? null : findVisibleNode(parentId)
          if (parent !== undefined) actions.startCreate(parent, kind)
        }}
        onImport={(parentId, kind) => {
          createMenu.closeMenu()
          // Same distinction as for creating: null imports at the root, undefined does nothing.
          const parent = parentId === null ? null : findVisibleNode(parentId)
          if (parent !== undefined) void actions.importInto(parent, kind)
        }}
      />
      {permissionsNode && (
        <NodePermissionsDialog
          node={permissionsNode}
          onClose={() => actions.setPermissionsNode(null)}
          onChanged={(reason) => notifyKnowledgeTreeChanged(reason)}
        />
      )}
      {passwordRequest && (
        <FolderPasswordDialog
          node={passwordRequest.node}
          mode={passwordRequest.mode}
          onClose={() => actions.setPasswordRequest(null)}
          onUnlocked={(id, token) => actions.storeUnlockToken(id, token, passwordRequest.onUnlocked)}
          onChanged={actions.onPasswordChanged}
        />
      )}
    </>
  )
}
