import { api, getCurrentWorkspace } from '@/api'
import { classifyFailure } from '@/api/failures'
import { realtimeClient } from '@/api/realtime'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import { personalWorkspace } from '@/api/session'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { createRetryBackoff } from '@/lib/retryBackoff'

const features = createObservableValue<Partial<WorkspaceFeatures> | null>(null)
const ask = latest()

/** The features of the current workspace. null if nothing is switched off. */
export const useWorkspaceFeatures = () => useObservableValue(features)

/** Call after sign-in. Returns the function that stops it. */
export function followWorkspaceFeatures(): () => void {
  const tries = createRetryBackoff()

  async function load(): Promise<void> {
    const isLatest = ask()
    const workspaceId = getCurrentWorkspace()
    const isPersonal = workspaceId === personalWorkspace
    try {
      const answer = isPersonal ? null : await api.getWorkspaceFeatures(workspaceId)
      if (!isLatest()) return
      features.set(answer)
      tries.end()
    } catch (error) {
      if (isLatest() && classifyFailure(error) !== 'rejected') tries.tryLater(load)
    }
  }

  function startOver(): void {
    features.set(null)
    void load()
  }

  startOver()
  const stops = [
    on('sorna:workspace-changed', startOver),
    on('sorna:workspace-features-changed', load),
    realtimeClient.on('workspace:updated', load),
    realtimeClient.on('open', load),
  ]
  return () => {
    ask()
    tries.end()
    features.set(null)
    for (const stop of stops) stop()
  }
}
