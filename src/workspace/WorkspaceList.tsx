/*
 * Lists the personal space and the user's workspaces, with buttons below for creating and joining
 * one. It keeps no state of its own: the workspaces and the current id come from shared hooks, and
 * every action goes to the parent through callbacks. Rights are decided by the parent too, which
 * says for each workspace whether it gets a manage button and a context menu.
 */
import clsx from 'clsx'
import { KeyRound, Plus, UserCog } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { Workspace } from '@/api/routes/accounts'
import { personalWorkspace } from '@/api/session'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import type { WorkspaceDialog } from './dialog'
import { useMenuGestures } from './useMenuGestures'
import { DEFAULT_WORKSPACE_ICON } from './workspaceLabels'
import { useCurrentWorkspace, useWorkspaces } from './workspaces'
import './texts'

/**
 * Takes the point at which the menu should appear.
 */
type OpenMenu = (x: number, y: number) => void

interface WorkspaceListProps {
  /**
   * Decides only whether the manage button is shown. The context menu depends on getMenuOpener, so
   * the two should agree.
   */
  mayManage(workspace: Workspace): boolean
  /** Returns the function that opens its menu. undefined if the user has none. */
  getMenuOpener(workspace: Workspace): OpenMenu | undefined
  /**
   * Also called for the current workspace and, with the id personalWorkspace, for the personal
   * space.
   */
  onChoose(workspaceId: string): void
  onDialog(dialog: WorkspaceDialog): void
}

export function WorkspaceList({ mayManage, getMenuOpener, onChoose, onDialog }: WorkspaceListProps) {
  const { t } = useTranslation()
  const workspaces = useWorkspaces()
  // The personal space is a fixed first row without a menu or a manage button, as it isn't part of
  // workspaces. With no workspaces, the separator is left out as well. An empty icon falls back to
  // the default one.
  return (
    <>
      <ul className="max-h-80 overflow-y-auto overscroll-contain p-1.5">
        <WorkspaceListItem
          icon="🏠"
          name={t('workspaceSwitcher.personal')}
          subtitle={t('workspaceList.personal')}
          id={personalWorkspace}
          onChoose={onChoose}
        />
        {workspaces.length > 0 && <li aria-hidden className="ui-separator" />}
        {workspaces.map((workspace) => (
          <WorkspaceListItem
            key={workspace.id}
            id={workspace.id}
            icon={workspace.icon || DEFAULT_WORKSPACE_ICON}
            name={workspace.name}
            subtitle={`${t(`workspaceSwitcher.roles.${workspace.role}`)} · ${t('workspaceSwitcher.members', { count: workspace.memberCount })}`}
            onChoose={onChoose}
            onMenu={getMenuOpener(workspace)}
          >
            {mayManage(workspace) && (
              <IconButton
                label={t('workspaceList.manage')}
                onClick={() => onDialog({ kind: 'members', workspace })}
                className="ui-tools"
              >
                <UserCog />
              </IconButton>
            )}
          </WorkspaceListItem>
        ))}
      </ul>
      <div className="border-line border-t p-1.5">
        <button type="button" onClick={() => onDialog({ kind: 'create' })} className="ui-menu-item">
          <Plus />
          {t('workspaceList.create')}
        </button>
        <button type="button" onClick={() => onDialog({ kind: 'join' })} className="ui-menu-item">
          <KeyRound />
          {t('workspaceList.join')}
        </button>
      </div>
    </>
  )
}

/**
 * Shared by the personal space and real workspaces, so it takes plain texts instead of a
 * Workspace.
 */
interface WorkspaceListItemProps {
  id: string
  icon: string
  name: string
  subtitle: string
  onChoose(id: string): void
  /**
   * Without it, the gesture hook gets undefined, as for the personal space.
   */
  onMenu?: OpenMenu | undefined
  /**
   * Placed beside the row's main button, not in it, because HTML doesn't allow a button inside a
   * button.
   */
  children?: ReactNode
}

function WorkspaceListItem({ id, icon, name, subtitle, onChoose, onMenu, children }: WorkspaceListItemProps) {
  // Each row compares its own id with the current one, so the personal space is marked in the same
  // way as the others.
  const isCurrent = useCurrentWorkspace() === id
  // The gestures belong to the whole row, including the space around the button. aria-current
  // becomes undefined instead of false, which leaves the attribute out on the other rows.
  return (
    <li
      {...useMenuGestures(onMenu)}
      className={clsx(
        'ui-host flex select-none items-center rounded-button pr-1 [-webkit-touch-callout:none]',
        isCurrent ? 'bg-active' : 'hover:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={isCurrent || undefined}
        onClick={() => onChoose(id)}
        className="flex min-w-0 flex-1 items-center gap-2 rounded-button px-2 py-1.5 text-left"
      >
        <span aria-hidden className="w-5 shrink-0 text-center text-md">
          <IconText text={icon} />
        </span>
        <span className="min-w-0">
          <span className={clsx('block truncate font-medium', isCurrent && 'text-accent-strong')}>{name}</span>
          <span className="block truncate text-tertiary text-xs">{subtitle}</span>
        </span>
      </button>
      {children}
    </li>
  )
}
