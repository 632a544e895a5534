import { wait } from '@/lib/wait'

const pictureTimeout = 5000

/** Shows a page out of sight, in a frame where none of its scripts run. The caller removes it. */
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
  // A picture that never comes holds the frame's load up.
  await Promise.race([loaded, wait(pictureTimeout)])
  return frame
}

/**
 * Lays a part of a page out, out of sight and apart from the application: neither has a say in how the other looks, and no
 * box leaves the page. Gives what removes it.
 */
export function layOut(host: HTMLElement, styleText: string, width: number, background: string): () => void {
  const place = document.createElement('div')
  place.setAttribute('aria-hidden', 'true')
  place.inert = true
  place.style.cssText = `all:initial;position:fixed;left:-100000px;top:0;width:${width}px;z-index:-1;pointer-events:none;contain:layout paint;background:${background}`
  const style = document.createElement('style')
  style.textContent = styleText
  host.prepend(style)
  place.attachShadow({ mode: 'open' }).append(host)
  document.body.append(place)
  return () => place.remove()
}

/** Until every picture has come or failed, and five seconds at most. */
export async function waitForPictures(root: ParentNode): Promise<void> {
  const pictures = [...root.querySelectorAll('img')]
  if (pictures.length === 0) {
    await wait(50)
    return
  }
  const all = pictures.map(
    (picture) =>
      picture.complete ||
      new Promise((resolve) => {
        picture.addEventListener('load', resolve, { once: true })
        picture.addEventListener('error', resolve, { once: true })
      }),
  )
  await Promise.race([Promise.all(all), wait(pictureTimeout)])
}
