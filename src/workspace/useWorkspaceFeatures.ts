/*
 * Holds the features of the current workspace in one value shared by the whole module, and loads
 * them again on workspace events and when the realtime connection opens. A change of workspace
 * clears the value first, while the other events keep the old one until an answer arrives. Each
 * load makes the ones before it outdated, so a slow answer can't overwrite a newer one.
 */
import { api, getCurrentWorkspace } from '@/api'
import { classifyFailure } from '@/api/failures'
import { realtimeClient } from '@/api/realtime'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import { personalWorkspace } from '@/api/session'
import { on } from '@/lib/events'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'

const features = createObservableValue<Partial<WorkspaceFeatures> | null>(null)
const beginRequest = trackLatestRequest()

/** The features of the current workspace. null if nothing is switched off. */
export const useWorkspaceFeatures = () => useObservableValue(features)

/** Call after sign-in. Returns the function that stops it. */
export function watchWorkspaceFeatures(): () => void {
  const retryBackoff = createRetryBackoff()

  async function load(): Promise<void> {
    const isLatest = beginRequest()
    const workspaceId = getCurrentWorkspace()
    const isPersonal = workspaceId === personalWorkspace
    try {
      // The personal space has no features to ask for, so null is stored without a request.
      const answer = isPersonal ? null : await api.getWorkspaceFeatures(workspaceId)
      if (!isLatest()) return
      features.set(answer)
      retryBackoff.end()
    } catch (error) {
      // An outdated load must not schedule a retry beside the newer one, and a rejected request
      // isn't repeated.
      if (isLatest() && classifyFailure(error) !== 'rejected') retryBackoff.tryLater(load)
    }
  }

  function reset(): void {
    // Otherwise the features of the previous workspace would apply until the new ones arrive.
    features.set(null)
    void load()
  }

  reset()
  const unsubscribers = [
    on('sorna:workspace-changed', reset),
    on('sorna:workspace-features-changed', load),
    realtimeClient.on('workspace:updated', load),
    realtimeClient.on('open', load),
  ]
  return () => {
    // Makes a load that is still running outdated, so it can't fill the value again after it is
    // cleared below.
    beginRequest()
    retryBackoff.end()
    features.set(null)
    for (const stop of unsubscribers) stop()
  }
}
