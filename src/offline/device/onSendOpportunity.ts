import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { recovered } from './diskCopy'
import { onPageClosed } from './page'

/** Calls `send` at startup, when the connection is back, after a sign-in, and when another window has closed. */
export function onSendOpportunity(send: () => void): void {
  void recovered.then(send)
  onPageClosed(send)
  on('sorna:token-changed', send)
  window.addEventListener('online', send)
  realtimeClient.on('open', send)
}
