/*
 * Hands unsent mind maps to the offline layer, and loads the saving code when a send opportunity
 * finds waiting records or that layer asks for it.
 */
import { personalWorkspace } from '@/api/session'
import { loadOnce } from '@/lib/loadOnce'
import { onSendOpportunity, registerUnsentContent } from '@/offline'
import { countUnsentMindMaps, unsentMindMaps } from './unsentMindMaps'

const load = loadOnce(() => import('./saving'))

/** Sends maps changed offline, even if the mind maps aren't opened. */
export function startMindMaps(): void {
  onSendOpportunity(() => {
    if (countUnsentMindMaps() > 0) load().then(({ mindMapSaving }) => mindMapSaving.resume(), console.error)
  })
  registerUnsentContent({
    // A null workspace id stands for the personal workspace.
    listContainers: () => unsentMindMaps.list().map(({ content: map }) => map.workspaceId ?? personalWorkspace),
    load: async () => (await load()).mindMapSaving,
  })
}
