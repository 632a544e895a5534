import { on } from '@/lib/events'
import { onceLoaded } from '@/lib/onceLoaded'
import { openShelf, whenWordsMayLeave } from '@/offline'

const load = onceLoaded(() => import('./outOfReach'))

/** A comment that was never sent waits beside its note, which may be closed to its writer by now. */
export function startComments(): void {
  function look(): void {
    if (openShelf('comments').list().length > 0) load().then(({ keepAsNotes }) => keepAsNotes(), console.error)
  }
  whenWordsMayLeave(look)
  on('sorna:workspace-changed', look)
}
