/*
 * Renders the context menu of a workspace and whichever workspace dialog is open. The menu's
 * entries depend on the user's rights, and choosing one closes the menu and asks the parent, which
 * holds the dialog state, to open the matching dialog. When a dialog reports success, the code
 * here closes it, refreshes the list and, where needed, switches the current workspace.
 */
import { Pencil, Trash2, Users } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import type { ContextMenuControl } from '@/shell/store'
import { ContextMenu, type ContextMenuItem } from '@/ui/ContextMenu'
import { CreateWorkspaceDialog } from './CreateWorkspaceDialog'
import { DeleteWorkspaceDialog } from './DeleteWorkspaceDialog'
import type { WorkspaceDialog } from './dialog'
import { EditWorkspaceDialog } from './EditWorkspaceDialog'
import { JoinWorkspaceDialog } from './JoinWorkspaceDialog'
import { WorkspaceManageDialog } from './manage/WorkspaceManageDialog'
import { managesWorkspace } from './roles'
import { putWorkspace, reloadWorkspaces, switchWorkspace, useWorkspaces } from './workspaces'
import './texts'

interface WorkspaceDialogsProps {
  /**
   * At most one dialog is open at a time; null means that just the menu may be showing.
   */
  dialog: WorkspaceDialog | null
  onDialog(dialog: WorkspaceDialog): void
  onClose(): void
  contextMenu: ContextMenuControl // rendered here, since its entries open the dialogs
  isAdmin: boolean
}

export function WorkspaceDialogs({ dialog, onDialog, onClose: close, contextMenu, isAdmin }: WorkspaceDialogsProps) {
  const { t } = useTranslation()
  const { menu, menuRef, closeMenu } = contextMenu
  // Looked up by id on each render. If the workspace has left the list, target is undefined and no
  // menu appears.
  const target = useWorkspaces().find(({ id }) => id === menu.targetId)
  const closeAndReload = () => {
    close()
    void reloadWorkspaces()
  }

  const items: ContextMenuItem[] = []
  // The rights build up: a manager gets members and edit, while delete takes the owner or an
  // administrator. Without entries the menu isn't rendered.
  if (target && (isAdmin || managesWorkspace(target.role))) {
    items.push(
      { id: 'members', label: t('workspaceSwitcher.contextMenu.manageMembers'), icon: <Users /> },
      { id: 'separator', label: '', separator: true },
      { id: 'edit', label: t('workspaceSwitcher.contextMenu.edit'), icon: <Pencil /> },
    )
  }
  if (target && (isAdmin || target.role === 'owner')) {
    items.push({ id: 'delete', label: t('workspaceSwitcher.contextMenu.delete'), icon: <Trash2 />, danger: true })
  }
  return (
    <>
      {target && items.length > 0 && (
        <ContextMenu
          {...menu}
          open={menu.isOpen}
          menuRef={menuRef}
          header={target.name}
          items={items}
          onAction={(id) => {
            closeMenu()
            // The cast holds because the ids of the selectable entries above are exactly these
            // dialog kinds. A new entry needs a dialog of the same kind or its own branch here.
            onDialog({ kind: id as 'members' | 'edit' | 'delete', workspace: target })
          }}
        />
      )}
      {dialog?.kind === 'create' && (
        <CreateWorkspaceDialog
          onClose={close}
          onCreated={(workspace) => {
            close()
            // The new workspace is at hand, so it goes into the list before the switch, and the
            // reload can follow in the background.
            putWorkspace(workspace)
            switchWorkspace(workspace.id)
            void reloadWorkspaces()
          }}
        />
      )}
      {dialog?.kind === 'join' && (
        <JoinWorkspaceDialog
          onClose={close}
          onJoined={async (workspaceId) => {
            close()
            // Here only the id is known, so the switch waits until the list has been reloaded.
            await reloadWorkspaces()
            switchWorkspace(workspaceId)
          }}
        />
      )}
      {dialog?.kind === 'members' && (
        <WorkspaceManageDialog workspaceId={dialog.workspace.id} onClose={closeAndReload} />
      )}
      {dialog?.kind === 'edit' && (
        <EditWorkspaceDialog workspace={dialog.workspace} onClose={close} onSaved={closeAndReload} />
      )}
      {dialog?.kind === 'delete' && (
        <DeleteWorkspaceDialog
          workspace={dialog.workspace}
          onClose={close}
          onDeleted={() => {
            // Leaves the deleted workspace before the reload, so that it doesn't remain the
            // current one. Deleting another workspace changes nothing about where the user is.
            if (getCurrentWorkspace() === dialog.workspace.id) switchWorkspace(personalWorkspace)
            closeAndReload()
          }}
        />
      )}
    </>
  )
}
