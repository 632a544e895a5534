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

/** In the device's store: what is kept of workspaces can be read there at a start without the server, too. */
const lastList = 'workspaces'
const list = createObservableValue<readonly Workspace[]>([])
const ask = latest()
const tries = createRetryBackoff()

/** The only way to another space: whoever shows something of it hears of the change. */
export function switchWorkspace(workspaceId: string): void {
  if (workspaceId === getCurrentWorkspace()) return
  // What was typed last belongs to the space that is left.
  announce('sorna:before-note-switch')
  setCurrentWorkspace(workspaceId)
  announce('sorna:workspace-changed', { workspaceId })
}

export function useCurrentWorkspace(): string {
  const [workspaceId, setWorkspaceId] = useState(getCurrentWorkspace)
  useEffect(() => on('sorna:workspace-changed', () => setWorkspaceId(getCurrentWorkspace())), [])
  return workspaceId
}

/** The teams that the user belongs to, in the server's order. */
export function useWorkspaces(): readonly Workspace[] {
  return useObservableValue(list)
}

export type ShownSpace = ReturnType<typeof useShownSpace>

/** The space of this window as people see it. */
export function useShownSpace() {
  const current = useCurrentWorkspace()
  const workspaces = useWorkspaces()
  const workspace = workspaces.find(({ id }) => id === current)
  const isPersonal = current === personalWorkspace
  return {
    workspace,
    icon: isPersonal ? '🏠' : workspace?.icon || DEFAULT_WORKSPACE_ICON,
    name: workspace?.name ?? t('workspaceSwitcher.personal'),
    /** Whoever belongs to no team can be nowhere else. */
    hasOthers: !isPersonal || workspaces.length > 0,
  }
}

/**
 * May the user put something new at the top of a space? A reader is told so before they try; while the list
 * isn't there yet, the server decides.
 */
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

/** May the user take away what others have put there? */
export function useMayManageSpace(workspaceId: string): boolean {
  const workspace = useWorkspaces().find(({ id }) => id === workspaceId)
  return workspaceId === personalWorkspace || (workspace !== undefined && managesWorkspace(workspace.role))
}

/** Why the server refused, in its own words, or that nobody knows what it did; `otherwise` where it was never asked. */
export function refusalText(error: unknown, otherwise: string): string {
  return (error instanceof ApiError || isMarkedUnconfirmed(error)) && error.message ? error.message : otherwise
}

/** Whoever was removed from the current workspace goes back to their own space. Only the newest answer says so. */
export async function reloadWorkspaces(): Promise<void> {
  const isLatest = ask()
  try {
    const answer = await api.getWorkspaces()
    // By this account: who never was there is told nothing.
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

/** A workspace just made, or changed, stands in the list at once. Lists asked for before know nothing of it. */
export function putWorkspace(workspace: Workspace): void {
  ask()
  const known = list.get()
  const isKnown = known.some(({ id }) => id === workspace.id)
  list.set(
    isKnown ? known.map((one) => (one.id === workspace.id ? { ...one, ...workspace } : one)) : [...known, workspace],
  )
}

/** Always there while somebody is signed in, whether a sidebar is on the screen or not. */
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
