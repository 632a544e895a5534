import { keepInView } from '@/ui/keepInView'

let release = () => {}

/** Scrolls to an element of a note's text, which stays there while what stands above it is still being drawn. */
export function showAtTop(element: Element, behavior?: ScrollBehavior): void {
  release()
  element.scrollIntoView({ behavior, block: 'start' })
  const text = element.closest('.note-text')
  if (text) release = keepInView(text, () => element.isConnected && element.scrollIntoView({ block: 'start' }))
}
