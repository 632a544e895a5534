import { announce, type SornaEvents } from '@/lib/events'
import { onDesktopFileOpen } from '@/platform/desktopBridge'

const waiting: SornaEvents['sorna:open-file'][] = []
let isAnswered = false

/** From the first moment on, since opening a file may have started the program. */
export function bufferOpenedFiles(): void {
  onDesktopFileOpen((file) => {
    if (isAnswered) announce('sorna:open-file', file)
    else waiting.push(file)
  })
}

/** While somebody is signed in. The function returned lets later files wait again. */
export function deliverOpenedFiles(): () => void {
  isAnswered = true
  for (const file of waiting.splice(0)) announce('sorna:open-file', file)
  return () => {
    isAnswered = false
  }
}
