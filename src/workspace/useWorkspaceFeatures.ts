import { useSyncExternalStore } from 'react'
import { api, getCurrentWorkspace } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import { personalWorkspace, workspaceChangedEvent } from '@/api/session'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'

let features: Partial<WorkspaceFeatures> | null = null
const listeners = new Set<() => void>()
const ask = latest()

function setFeatures(next: typeof features) {
  if (next === features) return
  features = next
  for (const listener of listeners) listener()
}

/** The switches of the current workspace, whoever turns one; null where nothing is switched off. */
export function useWorkspaceFeatures(): Partial<WorkspaceFeatures> | null {
  return useSyncExternalStore(
    (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    () => features,
  )
}

/** For as long as somebody is signed in. */
export function followWorkspaceFeatures(): () => void {
  const load = async () => {
    const isLatest = ask()
    const workspace = getCurrentWorkspace()
    const isPersonal = workspace === personalWorkspace
    const answer = isPersonal ? null : await api.getWorkspaceFeatures(workspace).catch(() => features)
    if (isLatest()) setFeatures(answer)
  }
  const startOver = () => {
    setFeatures(null)
    void load()
  }
  startOver()
  const stops = [
    on(workspaceChangedEvent, startOver),
    on('sorna:workspace-features-changed', load),
    realtimeClient.on('workspace:updated', load),
    realtimeClient.on('open', load),
  ]
  return () => {
    ask()
    setFeatures(null)
    for (const stop of stops) stop()
  }
}
