import { ArrowUp } from 'lucide-react'
import { type RefObject, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useRichTextEditor } from './editorContext'
import './texts'

interface Scrolled {
  sheet: RefObject<HTMLElement | null>
}

const wantedFrom = 240
const shadowFrom = 4

/** A button that scrolls back to the top. Also sets `session.isScrolled`, which gives the toolbar a shadow. */
export function BackToTop({ sheet }: Scrolled) {
  const { session, isCompact } = useRichTextEditor()
  const isBelow = useScrolledBeyond(sheet, shadowFrom)
  useEffect(() => session.isScrolled.set(isBelow), [session, isBelow])
  return !isCompact && <ToTopButton sheet={sheet} />
}

export function ToTopButton({ sheet, ...marks }: Scrolled & { 'data-windowed-back-to-top'?: boolean }) {
  const { t } = useTranslation()
  if (!useScrolledBeyond(sheet, wantedFrom)) return null
  const label = t('tiptap.backToTop')
  return (
    <button
      type="button"
      {...marks}
      title={label}
      aria-label={label}
      onClick={() => sheet.current?.scrollTo({ top: 0, behavior: 'smooth' })}
      className="ui-panel absolute right-4 bottom-4 flex size-9 animate-rise-in items-center justify-center rounded-full text-tertiary hover:text-primary md:right-6"
    >
      <ArrowUp className="size-4" />
    </button>
  )
}

function useScrolledBeyond(sheet: RefObject<HTMLElement | null>, distance: number): boolean {
  const [isBeyond, setBeyond] = useState(false)
  useEffect(() => {
    const element = sheet.current
    if (!element) return
    const follow = () => setBeyond(element.scrollTop > distance)
    // The scroll position starts at 0; reading it here would force a layout of the whole note while it opens.
    element.addEventListener('scroll', follow, { passive: true })
    return () => element.removeEventListener('scroll', follow)
  }, [sheet, distance])

  return isBeyond
}
