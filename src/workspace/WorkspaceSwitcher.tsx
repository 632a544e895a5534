/*
 * Shows the current space as a button that opens a list of the others, and coordinates the menus
 * and dialogs that start from there. This component holds whether the list is open and which
 * dialog is showing; the list and the dialogs are loaded on demand and report back through
 * callbacks. The list is closed before a dialog or context menu takes over. Rights come from the
 * role in the workspace or from being an administrator, which is asked of the server on mount.
 */
import { ChevronDown } from 'lucide-react'
import { type ComponentProps, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Workspace } from '@/api/routes/accounts'
import { useContextMenu } from '@/shell/store'
import { IconText } from '@/ui/IconText'
import { lazyComponent, lazyDialog } from '@/ui/lazyComponent'
import { Popover } from '@/ui/Popover'
import { Spinner } from '@/ui/Spinner'
import { Tooltip } from '@/ui/Tooltip'
import type { WorkspaceDialog } from './dialog'
import { managesWorkspace } from './roles'
import { useMenuGestures } from './useMenuGestures'
import { switchWorkspace, useCurrentSpace } from './workspaces'

/**
 * Waiting is used here before its declaration, which works because function declarations are
 * hoisted. As a const it would not be initialised yet.
 */
const WorkspaceList = lazyComponent(async () => (await import('./WorkspaceList')).WorkspaceList, { Waiting })
const WorkspaceDialogs = lazyDialog(async () => (await import('./WorkspaceDialogs')).WorkspaceDialogs)

/** Shows the current space and switches to others. Above the tree, or on the rail if the tree is collapsed. */
export function WorkspaceSwitcher({ isOnRail = false }) {
  const { t } = useTranslation()
  // workspace is missing for the personal space and also while the list isn't loaded. isPersonal
  // tells the two apart.
  const { workspace, icon, name, isPersonal } = useCurrentSpace()
  const [isOpen, setOpen] = useState(false)
  const [dialog, setDialog] = useState<WorkspaceDialog | null>(null)
  const contextMenu = useContextMenu()
  const isAdmin = useIsAdministrator()
  // Decides about the manage button and whether there is a menu at all. Deleting needs more than
  // this, which the menu checks itself.
  const mayManage = (one: Workspace) => isAdmin || managesWorkspace(one.role)
  const getMenuOpener = (one: Workspace) =>
    mayManage(one)
      ? (x: number, y: number) => {
          // The list would cover the menu.
          setOpen(false)
          // Only the id is stored with the menu. WorkspaceDialogs finds the workspace by it when
          // it renders the entries.
          contextMenu.openMenuAt(x, y, one.id, 'workspace')
        }
      : undefined
  // The trigger offers the same menu for the current workspace as its row in the list. In the
  // personal space there is no workspace, so there is no menu.
  const menuGestures = useMenuGestures(workspace && getMenuOpener(workspace))

  // Both are declared at module level, so their identity is stable and the button isn't mounted
  // anew on each render.
  const Trigger = isOnRail ? RailTrigger : TreeTrigger
  // Serves the list as well as the context menu, so it closes the list even if that is already
  // closed.
  const showDialog = (next: WorkspaceDialog) => {
    setOpen(false)
    setDialog(next)
  }

  const closeDialogs = () => {
    // WorkspaceDialogs stays mounted while either the menu or a dialog is open, so both are reset.
    contextMenu.closeMenu()
    setDialog(null)
  }
  // The dialogs are rendered beside the popover, not in it, so they survive when the list closes.
  // They mount for an open menu too, because the menu is rendered there.
  return (
    <>
      <Popover
        open={isOpen}
        onOpenChange={(open) => {
          setOpen(open)
          // Preloads. If this fails, it is loaded when a dialog opens.
          if (open) WorkspaceDialogs.load().catch(() => {})
        }}
        label={t('workspaceSwitcher.title')}
        side={isOnRail ? 'right' : 'bottom'}
        trigger={
          <Trigger
            type="button"
            aria-label={`${t('workspaceSwitcher.title')}: ${name}`}
            icon={icon}
            name={name}
            detail={
              workspace
                ? `${t(`workspaceSwitcher.roles.${workspace.role}`)} · ${t('workspaceSwitcher.members', { count: workspace.memberCount })}`
                : // Reserves the line until the list is loaded, so that the tree below doesn't move.
                  !isPersonal && '\u00a0'
            }
            {...menuGestures}
          />
        }
        className="w-(--radix-popover-trigger-width) min-w-64 p-0!"
      >
        <WorkspaceList
          mayManage={mayManage}
          getMenuOpener={getMenuOpener}
          onDialog={showDialog}
          onChoose={(id) => {
            setOpen(false)
            switchWorkspace(id)
          }}
        />
      </Popover>
      {(dialog || contextMenu.menu.isOpen) && (
        <WorkspaceDialogs
          dialog={dialog}
          onDialog={showDialog}
          onClose={closeDialogs}
          contextMenu={contextMenu}
          isAdmin={isAdmin}
        />
      )}
    </>
  )
}

/**
 * Shown in the popover while the list's code loads, at a fixed height so that the popover doesn't
 * open as a thin strip.
 */
function Waiting() {
  return (
    <div className="grid h-24 place-items-center">
      <Spinner className="size-4 text-tertiary" />
    </div>
  )
}

interface TriggerProps extends ComponentProps<'button'> {
  icon: string
  name: string
  /**
   * false leaves the line out. A non-breaking space is truthy, so it keeps an empty line of the
   * usual height.
   */
  detail: string | false
}

/**
 * The remaining props must reach the button, since they carry the accessible label and the menu
 * gestures. The arrow turns by the button's data-state attribute, so that has to arrive the same
 * way.
 */
function TreeTrigger({ icon, name, detail, ...button }: TriggerProps) {
  return (
    <button
      {...button}
      className="group mx-2 mb-2 flex min-h-8 shrink-0 select-none items-center gap-2 rounded-button border border-line bg-bg px-2 py-1 text-left [-webkit-touch-callout:none] hover:bg-hover pointer-coarse:min-h-10"
    >
      <span aria-hidden className="w-4 shrink-0 text-center text-sm">
        <IconText text={icon} />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{name}</span>
        {detail && <span className="block truncate text-2xs text-tertiary">{detail}</span>}
      </span>
      <ChevronDown className="size-3.5 shrink-0 text-faint transition-transform group-data-[state=open]:rotate-180" />
    </button>
  )
}

/** Always shows the name, even on a rail without labels, so that users know whether they write in a team's space. */
function RailTrigger({ icon, name, detail: _, ...button }: TriggerProps) {
  // detail is taken out of the props so that it doesn't land on the button element. The rail shows
  // just the icon and up to two lines of the name, with the full name in the tooltip.
  return (
    <Tooltip content={name} side="right">
      <button
        {...button}
        className="flex min-h-11 w-full shrink-0 select-none flex-col items-center justify-center gap-0.5 rounded-button px-0.5 py-1 text-secondary [-webkit-touch-callout:none] hover:bg-hover hover:text-primary"
      >
        <span aria-hidden className="text-md leading-none">
          <IconText text={icon} />
        </span>
        <span className="wrap-anywhere line-clamp-2 max-w-full text-2xs leading-3">{name}</span>
      </button>
    </Tooltip>
  )
}

/** Server administrators may manage every workspace that they belong to. */
function useIsAdministrator(): boolean {
  // Starts as false, so administrators see the additional actions only after the answer has
  // arrived.
  const [isAdmin, setAdmin] = useState(false)
  useEffect(() => {
    let isCurrent = true
    // Asked once per mount. A failed request leaves the value at false and isn't reported.
    api.getMe().then(
      (user) => isCurrent && setAdmin(user.role === 'admin'),
      () => {}, // treated as an ordinary user
    )
    return () => {
      // An answer that arrives after unmounting is then ignored.
      isCurrent = false
    }
  }, [])

  return isAdmin
}
