import { keepInView } from '@/ui/keepInView'

let stopPrevious = () => {}

/** Scrolls to an element and keeps it in place while the content above it is still rendering. */
export function showAtTop(element: Element, behavior?: ScrollBehavior): void {
  stopPrevious()
  element.scrollIntoView({ behavior, block: 'start' })
  const text = element.closest('.note-text')
  if (text) stopPrevious = keepInView(text, () => element.isConnected && element.scrollIntoView({ block: 'start' }))
}
