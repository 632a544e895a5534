import { messageOf } from '@/lib/errors'
import { wait } from '@/lib/wait'
import { openHiddenFrame, waitForFonts, waitForPictures } from './frame'

export interface PrintResult {
  ok: boolean
  error?: string
}

/** The frame is removed after this time, in milliseconds, since some browsers never send `afterprint`. */
const dialogTimeout = 10 * 60_000

export async function requestNotePrint(html: string, title: string): Promise<PrintResult> {
  const frame = await openHiddenFrame(html, { width: 820, height: 1160 }, true)
  const remove = () => frame.remove()
  try {
    const { contentWindow, contentDocument } = frame
    if (!contentWindow?.print || !contentDocument) throw new Error('PRINT_NOT_AVAILABLE')
    await waitForPictures(contentDocument)
    await waitForFonts(contentDocument.body)
    contentWindow.addEventListener('afterprint', () => setTimeout(remove, 1000), { once: true })
    void wait(dialogTimeout).then(remove)
    // Browsers use the title of the outer page as the name of a saved PDF.
    const pageTitle = document.title
    document.title = title
    contentWindow.print()
    document.title = pageTitle
    return { ok: true }
  } catch (error) {
    remove()
    return { ok: false, error: messageOf(error) }
  }
}
