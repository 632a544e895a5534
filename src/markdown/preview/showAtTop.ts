import { keepInView } from '@/ui/keepInView'

let release = () => {}

/** Scrolls to an element and keeps it in place while the content above it is still rendering. */
export function showAtTop(element: Element, behavior?: ScrollBehavior): void {
  release()
  element.scrollIntoView({ behavior, block: 'start' })
  const text = element.closest('.note-text')
  if (text) release = keepInView(text, () => element.isConnected && element.scrollIntoView({ block: 'start' }))
}
