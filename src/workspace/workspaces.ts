import { useEffect, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { realtimeClient } from '@/api/realtime'
import { ApiError } from '@/api/request'
import type { Workspace } from '@/api/routes/accounts'
import { getCurrentWorkspace, personalWorkspace, setCurrentWorkspace } from '@/api/session'
import { isMarkedUnconfirmed } from '@/api/unconfirmedWrites'
import { t } from '@/i18n'
import { announce, on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { getMeta, setMemberships, setMeta } from '@/offline'
import { toast } from '@/shell/feedback'
import { managesWorkspace } from './roles'
import { followWorkspaceFeatures } from './useWorkspaceFeatures'
import { DEFAULT_WORKSPACE_ICON } from './workspaceLabels'

const lastList = 'workspaces'
const list = createObservableValue<readonly Workspace[]>([])
const ask = latest()
const tries = createRetryBackoff()

/** Always use this to change the space: it notifies all features. */
export function switchWorkspace(workspaceId: string): void {
  if (workspaceId === getCurrentWorkspace()) return
  // Editors pass on unsaved text, which belongs to the previous space.
  announce('sorna:before-note-switch')
  setCurrentWorkspace(workspaceId)
  announce('sorna:workspace-changed', { workspaceId })
}

export function useCurrentWorkspace(): string {
  const [workspaceId, setWorkspaceId] = useState(getCurrentWorkspace)
  useEffect(() => on('sorna:workspace-changed', () => setWorkspaceId(getCurrentWorkspace())), [])
  return workspaceId
}

export const useWorkspaces = () => useObservableValue(list)

export type ShownSpace = ReturnType<typeof useShownSpace>

export function useShownSpace() {
  const current = useCurrentWorkspace()
  const workspaces = useWorkspaces()
  const workspace = workspaces.find(({ id }) => id === current)
  const isPersonal = current === personalWorkspace
  return {
    workspace,
    icon: isPersonal ? '🏠' : workspace?.icon || DEFAULT_WORKSPACE_ICON,
    name: workspace?.name ?? t('workspaceSwitcher.personal'),
    /** Whether there is another space to switch to. */
    hasOthers: !isPersonal || workspaces.length > 0,
  }
}

/** Whether the user may create something at the root of a space. true until the workspaces have loaded. */
export function mayWriteInSpace(workspaceId = getCurrentWorkspace()): boolean {
  return mayWriteIn(list.get().find(({ id }) => id === workspaceId))
}

export function mayWriteIn(workspace: Workspace | undefined): boolean {
  return workspace?.role !== 'viewer' && workspace?.role !== 'commenter'
}

export function useMayWriteInSpace(workspaceId?: string): boolean {
  useWorkspaces()
  useCurrentWorkspace()
  return mayWriteInSpace(workspaceId)
}

/** Whether the user may delete content of others. */
export function useMayManageSpace(workspaceId: string): boolean {
  const workspace = useWorkspaces().find(({ id }) => id === workspaceId)
  return workspaceId === personalWorkspace || (workspace !== undefined && managesWorkspace(workspace.role))
}

/** The message of a refusal or an unconfirmed request, otherwise `otherwise`. */
export function refusalText(error: unknown, otherwise: string): string {
  return (error instanceof ApiError || isMarkedUnconfirmed(error)) && error.message ? error.message : otherwise
}

/** Loads the list. If the user was removed from the current workspace, switches to the personal space. */
export async function reloadWorkspaces(): Promise<void> {
  const isLatest = ask()
  try {
    const answer = await api.getWorkspaces()
    // Only notifies users who were members before.
    const known = list.get().length > 0 ? list.get() : await getMeta(lastList)
    const before: readonly Workspace[] = Array.isArray(known) ? known : []
    if (!isLatest()) return
    tries.end()
    list.set(answer)
    const current = getCurrentWorkspace()
    const isCurrent = ({ id }: Pick<Workspace, 'id'>) => id === current
    if (current !== personalWorkspace && !answer.some(isCurrent)) {
      switchWorkspace(personalWorkspace)
      if (before.some(isCurrent)) toast.info(t('workspaceSwitcher.removed'))
    }
    const idsOf = (workspaces: readonly Workspace[]) => workspaces.map(({ id }) => id)
    setMemberships(idsOf(answer), idsOf(before))
    void setMeta({ [lastList]: answer })
  } catch (error) {
    console.error('[WorkspaceSwitcher] load failed', error)
    if (isLatest() && classifyFailure(error) !== 'rejected') tries.tryLater(reloadWorkspaces)
    const last = list.get().length === 0 ? await getMeta(lastList) : undefined
    if (isLatest() && Array.isArray(last)) list.set(last)
  }
}

/** Adds or updates a workspace in the list. Responses to earlier requests for the list are ignored. */
export function putWorkspace(workspace: Workspace): void {
  ask()
  const known = list.get()
  const isKnown = known.some(({ id }) => id === workspace.id)
  list.set(
    isKnown ? known.map((one) => (one.id === workspace.id ? { ...one, ...workspace } : one)) : [...known, workspace],
  )
}

/** Keeps the list up to date. Always mounted while a user is signed in. */
export function WorkspaceWatch() {
  useEffect(() => {
    void reloadWorkspaces()
    const stops = [
      followWorkspaceFeatures(),
      realtimeClient.on('open', reloadWorkspaces),
      realtimeClient.on('workspace:updated', ({ workspaceId, workspace }) => {
        if (workspaceId || workspace?.id) void reloadWorkspaces()
      }),
    ]
    return () => {
      ask()
      tries.end()
      list.set([])
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
