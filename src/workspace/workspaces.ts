import { useEffect, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import { ApiError } from '@/api/request'
import type { Workspace } from '@/api/routes/accounts'
import { getCurrentWorkspace, personalWorkspace, setCurrentWorkspace, workspaceChangedEvent } from '@/api/session'
import { t } from '@/i18n'
import { announce, on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { getMeta, setMemberships, setMeta } from '@/offline'
import { toast } from '@/shell/feedback'
import { followWorkspaceFeatures } from './useWorkspaceFeatures'
import { DEFAULT_WORKSPACE_ICON } from './workspaceChange'

/** The only way to another space: whoever shows something of it hears of the change. */
export function switchWorkspace(workspaceId: string): void {
  if (workspaceId === getCurrentWorkspace()) return
  // What was typed last belongs to the space that is left.
  announce('sorna:before-note-switch')
  setCurrentWorkspace(workspaceId)
  announce(workspaceChangedEvent, { workspaceId })
}

export function useCurrentWorkspace(): string {
  const [workspace, setWorkspace] = useState(getCurrentWorkspace)
  useEffect(() => on(workspaceChangedEvent, () => setWorkspace(getCurrentWorkspace())), [])
  return workspace
}

let list: readonly Workspace[] = []
const listeners = new Set<() => void>()
const ask = latest()

function setList(next: readonly Workspace[]) {
  list = next
  for (const listener of listeners) listener()
}

/** The teams that the user belongs to, in the server's order. */
export function useWorkspaces(): readonly Workspace[] {
  return useSyncExternalStore(
    (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    () => list,
  )
}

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
 * May the user put something new at the top of the current space? A reader is told so before they try; while the list
 * isn't there yet, the server decides.
 */
export function mayWriteInSpace(): boolean {
  const role = list.find(({ id }) => id === getCurrentWorkspace())?.role
  return role !== 'viewer' && role !== 'commenter'
}

export function useMayWriteInSpace(): boolean {
  useWorkspaces()
  useCurrentWorkspace()
  return mayWriteInSpace()
}

/** Why the server refused, in its own words; `otherwise` where it gave no verdict. */
export function refusalText(error: unknown, otherwise: string): string {
  return error instanceof ApiError && error.message ? error.message : otherwise
}

/** In the device's store: what is kept of workspaces can be read there at a start without the server, too. */
const lastList = 'workspaces'

/** Whoever was removed from the current workspace goes back to their own space. Only the newest answer says so. */
export async function reloadWorkspaces(): Promise<void> {
  const isLatest = ask()
  try {
    const answer = await api.getWorkspaces()
    // By this account: who never was there is told nothing.
    const known = list.length > 0 ? list : await getMeta(lastList)
    const before: readonly Workspace[] = Array.isArray(known) ? known : []
    if (!isLatest()) return
    setList(answer)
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
    const last = list.length === 0 ? await getMeta(lastList) : undefined
    if (isLatest() && Array.isArray(last)) setList(last)
  }
}

/** A workspace just made, or changed, stands in the list at once. Lists asked for before know nothing of it. */
export function putWorkspace(workspace: Workspace): void {
  ask()
  const isKnown = list.some(({ id }) => id === workspace.id)
  setList(
    isKnown ? list.map((one) => (one.id === workspace.id ? { ...one, ...workspace } : one)) : [...list, workspace],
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
      setList([])
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
