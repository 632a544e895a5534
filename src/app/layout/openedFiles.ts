import { announce, type SornaEvents } from '@/lib/events'
import { onDesktopFileOpen } from '@/platform/desktopBridge'

const waiting: SornaEvents['sorna:open-file'][] = []
let isAnswered = false

/** Call at the start of the page, since opening a file may have started the program. */
export function bufferOpenedFiles(): void {
  onDesktopFileOpen((file) => {
    if (isAnswered) announce('sorna:open-file', file)
    else waiting.push(file)
  })
}

/** Call after sign-in. Returns the function that buffers later files again. */
export function deliverOpenedFiles(): () => void {
  isAnswered = true
  for (const file of waiting.splice(0)) announce('sorna:open-file', file)
  return () => {
    isAnswered = false
  }
}
