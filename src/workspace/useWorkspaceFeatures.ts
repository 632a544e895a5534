import { useEffect, useState } from 'react'
import { api, getCurrentWorkspace } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import { PERSONAL_WORKSPACE, WORKSPACE_CHANGED_EVENT } from '@/api/session'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'

/** The switches of the current workspace, whoever turns one; null where nothing is switched off. */
export function useWorkspaceFeatures(): Partial<WorkspaceFeatures> | null {
  const [features, setFeatures] = useState<Partial<WorkspaceFeatures> | null>(null)
  useEffect(() => {
    const ask = latest()
    const load = async () => {
      const isLatest = ask()
      const workspace = getCurrentWorkspace()
      const answer =
        workspace === PERSONAL_WORKSPACE ? null : await api.getWorkspaceFeatures(workspace).catch(() => undefined)
      if (isLatest() && answer !== undefined) setFeatures(answer)
    }
    const restart = () => {
      setFeatures(null)
      void load()
    }
    void load()
    const stops = [
      on(WORKSPACE_CHANGED_EVENT, restart),
      on('sorna:workspace-features-changed', load),
      realtimeClient.on('workspace:updated', load),
      realtimeClient.on('open', load),
    ]
    return () => {
      ask()
      for (const stop of stops) stop()
    }
  }, [])
  return features
}
