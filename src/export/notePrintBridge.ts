import { messageOf } from '@/lib/errors'
import { wait } from '@/lib/wait'
import { openHiddenFrame, waitForPictures } from './frame'

export interface PrintResult {
  ok: boolean
  error?: string
}

/** Browsers don't all say when their dialog has closed. */
const dialogTimeout = 10 * 60_000

/** Hands a page to the system's print dialog. */
export async function requestNotePrint(html: string, title: string): Promise<PrintResult> {
  const frame = await openHiddenFrame(html, { width: 820, height: 1160 }, true)
  const remove = () => frame.remove()
  try {
    const { contentWindow, contentDocument } = frame
    if (!contentWindow?.print || !contentDocument) throw new Error('PRINT_NOT_AVAILABLE')
    await waitForPictures(contentDocument)
    await contentDocument.fonts.ready
    contentWindow.addEventListener('afterprint', () => setTimeout(remove, 1000), { once: true })
    void wait(dialogTimeout).then(remove)
    // Browsers name a saved file after the page around the frame.
    const ownTitle = document.title
    document.title = title
    contentWindow.focus()
    contentWindow.print()
    document.title = ownTitle
    return { ok: true }
  } catch (error) {
    remove()
    return { ok: false, error: messageOf(error) }
  }
}
