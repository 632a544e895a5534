import { onceLoaded } from '@/lib/onceLoaded'
import { whenWordsMayLeave } from '@/offline'
import { countPostedMoments } from './kept'

const load = onceLoaded(() => import('./sending'))

/** Moments that were posted without the server need no visit to the daily records. */
export function startMoments(): void {
  whenWordsMayLeave(() => {
    if (countPostedMoments() > 0) load().then(({ sendPosted }) => sendPosted(), console.error)
  })
}
