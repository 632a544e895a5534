/*
 * Shows a preview card when the pointer is over a link whose `href` starts with `note:`, anywhere
 * inside a root element. Listeners on the root find the link and store its address and card
 * position, and a portal renders the card into the body. While the pointer is on the card the
 * listeners are removed, and leaving the card closes it at once.
 */
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { clamp } from '@/lib/clamp'
import { NoteLinkPreviewCard } from './NoteLinkPreviewCard'

const cardWidth = 320
const cardHeight = 220
const hideDelay = 160

/**
 * In a window of 1000 x 800, a link with left 900 and bottom 700 gives left 1000 - 320 - 8 = 672
 * and top min(708, 580) = 580.
 */
export function getCardPosition(link: Element): { top: number; left: number } {
  const { bottom, left } = link.getBoundingClientRect()
  return {
    top: Math.min(bottom + 8, window.innerHeight - cardHeight),
    left: clamp(left, 8, window.innerWidth - cardWidth - 8),
  }
}

interface HoveredLink {
  href: string
  top: number
  left: number
}

export function NoteLinkHoverPreview({ root }: { root: HTMLElement }) {
  const [link, setLink] = useState<HoveredLink | null>(null)
  const [isInside, setInside] = useState(false)

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const findNoteLink = (event: Event) =>
      event.target instanceof Element ? event.target.closest<HTMLAnchorElement>('a[href^="note:"]') : null
    const onOver = (event: Event) => {
      const hovered = findNoteLink(event)
      if (!hovered) return
      clearTimeout(timer)
      setLink({ href: hovered.getAttribute('href') ?? '', ...getCardPosition(hovered) })
    }
    const onOut = (event: Event) => {
      if (!findNoteLink(event)) return
      // The delay lets the pointer cross the gap to the card. Entering it changes `isInside`, and
      // the cleanup of the effect then cancels this timer.
      timer = setTimeout(() => setLink(null), hideDelay)
    }
    if (!isInside) {
      root.addEventListener('mouseover', onOver)
      root.addEventListener('mouseout', onOut)
    }
    return () => {
      clearTimeout(timer)
      root.removeEventListener('mouseover', onOver)
      root.removeEventListener('mouseout', onOut)
    }
  }, [root, isInside])

  if (!link) return null
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: keeps the card open while the pointer is on it
    <div
      onMouseEnter={() => setInside(true)}
      onMouseLeave={() => {
        setInside(false)
        setLink(null)
      }}
      style={{ top: link.top, left: link.left }}
      className="ui-panel fixed z-popover w-80 animate-fade-in"
    >
      <NoteLinkPreviewCard href={link.href} />
    </div>,
    document.body,
  )
}
