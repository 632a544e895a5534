import { wait } from '@/lib/wait'

const pictureTimeout = 5000

/** Loads a page in an invisible frame without scripts. The caller must remove the frame. */
export async function openHiddenFrame(
  html: string,
  size: { width: number; height: number },
  mayPrint = false,
): Promise<HTMLIFrameElement> {
  const frame = document.createElement('iframe')
  frame.setAttribute('aria-hidden', 'true')
  frame.tabIndex = -1
  frame.setAttribute('sandbox', mayPrint ? 'allow-same-origin allow-modals' : 'allow-same-origin')
  frame.style.cssText = `position:fixed;left:-99999px;top:0;border:0;width:${size.width}px;height:${size.height}px`
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
  frame.srcdoc = html
  document.body.append(frame)
  // The `load` event waits for all images, even if one never arrives.
  await Promise.race([loaded, wait(pictureTimeout)])
  return frame
}

/** Adds `host` to the page for measuring, without the application's styles. Returns a function that removes it. */
export function mountForMeasuring(host: HTMLElement, styleText: string, width: number, background: string): () => void {
  const container = document.createElement('div')
  container.setAttribute('aria-hidden', 'true')
  container.inert = true
  container.style.cssText = `all:initial;position:fixed;left:-100000px;top:0;width:${width}px;z-index:-1;pointer-events:none;contain:layout paint;background:${background}`
  const style = document.createElement('style')
  style.textContent = styleText
  host.prepend(style)
  container.attachShadow({ mode: 'open' }).append(host)
  document.body.append(container)
  return () => container.remove()
}

/** Waits until all images have loaded or failed, for 5 seconds at most. */
export async function waitForPictures(root: ParentNode): Promise<void> {
  const pictures = [...root.querySelectorAll('img')]
  if (pictures.length === 0) {
    await wait(50)
    return
  }
  const loads = pictures.map(
    (picture) =>
      picture.complete ||
      new Promise((resolve) => {
        picture.addEventListener('load', resolve, { once: true })
        picture.addEventListener('error', resolve, { once: true })
      }),
  )
  await Promise.race([Promise.all(loads), wait(pictureTimeout)])
}

/** Waits for the fonts of `root`. In Safari, `ready` alone doesn't wait for those that the latest layout requires. */
export async function waitForFonts(root: HTMLElement): Promise<void> {
  const { fonts } = root.ownerDocument
  root.getBoundingClientRect() // requests them
  await Promise.allSettled([...fonts].filter(({ status }) => status === 'loading').map(({ loaded }) => loaded))
  await fonts.ready
}
