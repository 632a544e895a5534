/*
 * Fetches the feature switches on mount and again after either of two events, and lets only the
 * newest request set the state.
 */
import { useEffect, useState } from 'react'
import { api, getCurrentWorkspace } from '@/api'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import { PERSONAL_WORKSPACE, WORKSPACE_CHANGED_EVENT } from '@/api/session'
import { on } from '@/lib/events'

/** The switches of the current workspace; null where nothing is switched off. */
export function useWorkspaceFeatures(): Partial<WorkspaceFeatures> | null {
  const [features, setFeatures] = useState<Partial<WorkspaceFeatures> | null>(null)
  useEffect(() => {
    let latest = 0
    const load = async () => {
      const turn = ++latest
      const workspace = getCurrentWorkspace()
      const answer =
        workspace === PERSONAL_WORKSPACE ? null : await api.getWorkspaceFeatures(workspace).catch(() => null)
      // If load 2 starts while load 1 is waiting, `latest` is 2 and the late answer of 1 is
      // dropped.
      if (turn === latest) setFeatures(answer)
    }
    void load()
    const stops = [on(WORKSPACE_CHANGED_EVENT, load), on('sorna:workspace-features-changed', load)]
    return () => {
      // Turns start at 1, so an answer that arrives after unmounting matches nothing.
      latest = -1
      for (const stop of stops) stop()
    }
  }, [])
  return features
}
