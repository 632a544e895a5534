import { onceLoaded } from '@/lib/onceLoaded'
import { whenWordsMayLeave } from '@/offline'
import { countWaitingMindMaps } from './waiting'

const load = onceLoaded(() => import('./saving'))

/** What was written in a map without the server needs no visit to the maps. */
export function startMindMaps(): void {
  whenWordsMayLeave(() => {
    if (countWaitingMindMaps() > 0) load().then(({ mindMapSaving }) => mindMapSaving.resume(), console.error)
  })
}
