import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { loadOnce } from '@/lib/loadOnce'
import { onSendOpportunity, openUnsentStore } from '@/offline'

const load = loadOnce(() => import('./unsendableComments'))
/** An open note closes first, and with it the field in which somebody may still be typing. */
const closingDelay = 2000

/** A comment that was never sent waits beside its note, which may be closed to its writer by now. */
export function startUnsendableCommentCheck(): void {
  function look(): void {
    if (openUnsentStore('comments').list().length > 0)
      load().then(({ saveUnsendableCommentsAsNotes }) => saveUnsendableCommentsAsNotes(), console.error)
  }
  onSendOpportunity(look)
  on('sorna:workspace-changed', look)
  let timer: ReturnType<typeof setTimeout> | undefined
  realtimeClient.on('notes:imported', ({ reason }) => {
    if (reason !== 'rights-changed') return
    clearTimeout(timer)
    timer = setTimeout(look, closingDelay)
  })
}
