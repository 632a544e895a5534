import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { recovered } from './diskCopy'
import { onPageGone } from './page'

/**
 * For words that go out by themselves: `send` is called at the start, when the line or a sign-in is back, and when a
 * window has gone, which may have left some.
 */
export function onSendOpportunity(send: () => void): void {
  void recovered.then(send)
  onPageGone(send)
  on('sorna:token-changed', send)
  window.addEventListener('online', send)
  realtimeClient.on('open', send)
}
