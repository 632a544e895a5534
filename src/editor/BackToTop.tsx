/*
 * Watches how far a note is scrolled, for two purposes: a slight scroll is reported to the editor
 * session, and a longer one brings up the button. Each use has its own scroll listener and its own
 * distance.
 */
import { ArrowUp } from 'lucide-react'
import { type RefObject, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useRichTextEditor } from './editorContext'
import './texts'

interface ScrollProps {
  scroller: RefObject<HTMLElement | null>
}

/**
 * Both distances are in pixels and must be exceeded: at exactly 240 there is still no button.
 */
const buttonDistance = 240
const shadowDistance = 4

/** A button that scrolls back to the top. Also sets `session.isScrolled`, which gives the toolbar a shadow. */
export function BackToTop({ scroller }: ScrollProps) {
  const { session, isCompact } = useRichTextEditor()
  const isScrolled = useScrolledBeyond(scroller, shadowDistance)
  useEffect(() => session.isScrolled.set(isScrolled), [session, isScrolled])
  // The compact layout has no button, but the session still learns about scrolling.
  return !isCompact && <ToTopButton scroller={scroller} />
}

export function ToTopButton({ scroller, ...dataAttributes }: ScrollProps & { 'data-windowed-back-to-top'?: boolean }) {
  const { t } = useTranslation()
  if (!useScrolledBeyond(scroller, buttonDistance)) return null
  const label = t('tiptap.backToTop')
  return (
    <button
      type="button"
      {...dataAttributes}
      title={label}
      aria-label={label}
      onClick={() => scroller.current?.scrollTo({ top: 0, behavior: 'smooth' })}
      className="ui-panel absolute right-4 bottom-4 flex size-9 animate-rise-in items-center justify-center rounded-full text-tertiary hover:text-primary md:right-6"
    >
      <ArrowUp className="size-4" />
    </button>
  )
}

/**
 * Starts as false and is updated by scroll events alone. React skips the render while the result
 * stays the same, so scrolling on is cheap.
 */
function useScrolledBeyond(scroller: RefObject<HTMLElement | null>, distance: number): boolean {
  const [isBeyond, setBeyond] = useState(false)
  useEffect(() => {
    const element = scroller.current
    // Without an element nothing is observed, and the result stays false.
    if (!element) return
    const onScroll = () => setBeyond(element.scrollTop > distance)
    // The scroll position starts at 0; reading it here would force a layout of the whole note while it opens.
    element.addEventListener('scroll', onScroll, { passive: true })
    return () => element.removeEventListener('scroll', onScroll)
  }, [scroller, distance])

  return isBeyond
}
