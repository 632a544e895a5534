import { useMemo, useState } from 'react'
import { filterUnlockedBranches, isNodeUnlocked } from '@/api/folderUnlock'
import { useContextMenu } from '@/shell/store'
import { onFirstUse } from '@/ui/onFirstUse'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { DesktopKnowledgeTree } from './DesktopKnowledgeTree'
import { groupTreeChildren } from './model'
import { type CreateMenuRequest, TreeCreateMenu } from './TreeCreateMenu'
import { TreeNodeMenuHost } from './TreeNodeMenuHost'
import type { TreeRowHandlers } from './TreeRow'
import { announceTreeChange } from './treeEvents'
import { useSharedNotebooks } from './useSharedNotebooks'
import { useTreeActions } from './useTreeActions'
import { type TreeVariant, useTreeNodes, useTreeSurfaceActive, useUnlockedFolderIds } from './useTreeNodes'

const Waiting = () => null
const FolderPasswordDialog = onFirstUse(async () => (await import('./FolderPasswordDialog')).FolderPasswordDialog, {
  Waiting,
})
const NodePermissionsDialog = onFirstUse(async () => (await import('./NodePermissionsDialog')).NodePermissionsDialog, {
  Waiting,
})
const TreeMovePanel = onFirstUse(async () => (await import('./TreeMovePanel')).TreeMovePanel, { Waiting })

interface DesktopKnowledgeTreeHostProps {
  variant?: TreeVariant
  className?: string
}

/** The content tree with all that it opens: menus, the move panel, the password dialog. */
export function DesktopKnowledgeTreeHost({ variant = 'desktop', className }: DesktopKnowledgeTreeHostProps) {
  const isActive = useTreeSurfaceActive(variant)
  const tree = useTreeNodes(isActive)
  const unlocked = useUnlockedFolderIds()
  const { actions, filter, newNode, moving, membersOf, password } = useTreeActions(variant)
  // As high as the kit's rows are for this pointer.
  const rowHeight = useMediaQuery('(pointer: coarse)') ? 38 : 28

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

  useSharedNotebooks(tree.nodes)
  const visible = useMemo(() => filterUnlockedBranches(tree.nodes, unlocked), [tree.nodes, unlocked])
  const find = (id: string | null) => visible.find((node) => node.id === id)

  return (
    <>
      <DesktopKnowledgeTree
        variant={variant}
        className={className}
        isActive={isActive}
        tree={tree}
        visible={visible}
        unlocked={unlocked}
        filter={filter}
        newNode={newNode}
        actions={actions}
        handlers={handlers}
        rowHeight={rowHeight}
        onCreateAtRoot={handlers.createAtRoot}
      >
        {moving && (
          <TreeMovePanel
            node={moving}
            accessible={visible.filter((node) => isNodeUnlocked(node, unlocked))}
            grouping={groupTreeChildren(tree.nodes)}
            rowHeight={rowHeight}
            onClose={() => actions.setMoving(null)}
            onMove={async (parentId) => {
              if (parentId === moving.parentId || (await actions.move(moving, parentId))) actions.setMoving(null)
            }}
          />
        )}
      </DesktopKnowledgeTree>
      <TreeNodeMenuHost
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
      />
      {membersOf && (
        <NodePermissionsDialog
          node={membersOf}
          onClose={() => actions.setMembersOf(null)}
          onChanged={(reason) => announceTreeChange(reason)}
        />
      )}
      {password && (
        <FolderPasswordDialog
          node={password.node}
          mode={password.mode}
          onClose={() => actions.setPassword(null)}
          onUnlocked={(id, token) => actions.unlocked(id, token, password.thenExpand)}
          onChanged={actions.passwordChanged}
        />
      )}
    </>
  )
}
