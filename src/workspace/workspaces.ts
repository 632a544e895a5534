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
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { getMeta, setMemberships, setMeta } from '@/offline'
import { toast } from '@/shell/feedback'
import { managesWorkspace } from './roles'
import { watchWorkspaceFeatures } from './useWorkspaceFeatures'
import { DEFAULT_WORKSPACE_ICON } from './workspaceLabels'

const listMetaKey = 'workspaces'
const workspaceList = createObservableValue<readonly Workspace[]>([])
const beginRequest = trackLatestRequest()
const retryBackoff = createRetryBackoff()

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

export const useWorkspaces = () => useObservableValue(workspaceList)

export type CurrentSpace = ReturnType<typeof useCurrentSpace>

export function useCurrentSpace() {
  const current = useCurrentWorkspace()
  const workspaces = useWorkspaces()
  const workspace = workspaces.find(({ id }) => id === current)
  const isPersonal = current === personalWorkspace
  return {
    workspace,
    isPersonal,
    icon: isPersonal ? '🏠' : workspace?.icon || DEFAULT_WORKSPACE_ICON,
    name: workspace?.name ?? t('workspaceSwitcher.personal'),
    /** Whether there is another space to switch to. */
    hasOtherSpaces: !isPersonal || workspaces.length > 0,
  }
}

/** Whether the user may create something at the root of a space. true until the workspaces have loaded. */
export function mayWriteInSpace(workspaceId = getCurrentWorkspace()): boolean {
  return mayWriteIn(workspaceList.get().find(({ id }) => id === workspaceId))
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

/** The message of a refusal or an unconfirmed request, otherwise `fallback`. */
export function refusalText(error: unknown, fallback: string): string {
  return (error instanceof ApiError || isMarkedUnconfirmed(error)) && error.message ? error.message : fallback
}

/** Loads the list. If the user was removed from the current workspace, switches to the personal space. */
export async function reloadWorkspaces(): Promise<void> {
  const isLatest = beginRequest()
  try {
    const loaded = await api.getWorkspaces()
    // Only notifies users who were members before.
    const cached = workspaceList.get().length > 0 ? workspaceList.get() : await getMeta(listMetaKey)
    const previous: readonly Workspace[] = Array.isArray(cached) ? cached : []
    if (!isLatest()) return
    retryBackoff.end()
    workspaceList.set(loaded)
    const current = getCurrentWorkspace()
    const isCurrent = ({ id }: Pick<Workspace, 'id'>) => id === current
    if (current !== personalWorkspace && !loaded.some(isCurrent)) {
      switchWorkspace(personalWorkspace)
      if (previous.some(isCurrent)) toast.info(t('workspaceSwitcher.removed'))
    }
    const idsOf = (workspaces: readonly Workspace[]) => workspaces.map(({ id }) => id)
    setMemberships(idsOf(loaded), idsOf(previous))
    void setMeta({ [listMetaKey]: loaded })
  } catch (error) {
    console.error('[WorkspaceSwitcher] load failed', error)
    if (isLatest() && classifyFailure(error) !== 'rejected') retryBackoff.tryLater(reloadWorkspaces)
    const cached = workspaceList.get().length === 0 ? await getMeta(listMetaKey) : undefined
    if (isLatest() && Array.isArray(cached)) workspaceList.set(cached)
  }
}

/** Adds or updates a workspace in the list. Responses to earlier requests for the list are ignored. */
export function putWorkspace(workspace: Workspace): void {
  beginRequest()
  const current = workspaceList.get()
  const isListed = current.some(({ id }) => id === workspace.id)
  workspaceList.set(
    isListed
      ? current.map((one) => (one.id === workspace.id ? { ...one, ...workspace } : one))
      : [...current, workspace],
  )
}

/** Keeps the list up to date. Always mounted while a user is signed in. */
export function WorkspaceWatch() {
  useEffect(() => {
    void reloadWorkspaces()
    const unsubscribers = [
      watchWorkspaceFeatures(),
      realtimeClient.on('open', reloadWorkspaces),
      realtimeClient.on('workspace:updated', ({ workspaceId, workspace }) => {
        if (workspaceId || workspace?.id) void reloadWorkspaces()
      }),
    ]
    return () => {
      beginRequest()
      retryBackoff.end()
      workspaceList.set([])
      for (const stop of unsubscribers) stop()
    }
  }, [])
  return null
}
