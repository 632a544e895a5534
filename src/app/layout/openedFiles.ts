import { announce, type SornaEvents } from '@/lib/events'
import { onDesktopFileOpen } from '@/platform/desktopBridge'

const bufferedFiles: SornaEvents['sorna:open-file'][] = []
let isDelivering = false

/** Call at the start of the page, since opening a file may have started the program. */
export function bufferOpenedFiles(): void {
  onDesktopFileOpen((file) => {
    if (isDelivering) announce('sorna:open-file', file)
    else bufferedFiles.push(file)
  })
}

/** Call after sign-in. Returns the function that buffers later files again. */
export function deliverOpenedFiles(): () => void {
  isDelivering = true
  for (const file of bufferedFiles.splice(0)) announce('sorna:open-file', file)
  return () => {
    isDelivering = false
  }
}
