/*
 * Renders a note link as an anchor that opens its target through `openNoteLink` and shows a
 * preview card on hover. The resolution of the address supplies the label and the mark for a
 * missing note. The anchor and the card share one timer, so the pointer can move from the link to
 * the card without closing it.
 */
import clsx from 'clsx'
import { type ReactNode, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { NoteLinkTitleMode } from '@/content/noteLink'
import { getCardPosition } from './NoteLinkHoverPreview'
import { NoteLinkPreviewCard } from './NoteLinkPreviewCard'
import { openNoteLink } from './openNoteLink'
import { type NoteLinkResolutionState, useNoteLinkResolution } from './useNoteLinkResolution'
import '@/editor/texts'

interface NoteLinkInlineProps {
  href: string
  titleMode: NoteLinkTitleMode
  /** The link text in the source; always shown if it is a fixed alias. */
  children: ReactNode
}

const maxBlockTextLength = 48
const hideDelay = 160

/** A note link in a preview. Shows the target's current title, unless the link has a fixed alias. */
export function NoteLinkInline({ href, titleMode, children }: NoteLinkInlineProps) {
  const { t } = useTranslation()
  const state = useNoteLinkResolution(href)
  const [card, setCard] = useState<{ top: number; left: number } | null>(null)
  // A ref, because a handler of a later render must be able to cancel a timer started in an
  // earlier one.
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const hideSoon = () => {
    // The card cancels this when the pointer enters it; leaving the card itself closes it without
    // a delay.
    timer.current = setTimeout(() => setCard(null), hideDelay)
  }
  return (
    <>
      <a
        href={href}
        title={state.hasFailed ? t('links.missing') : undefined}
        onClick={(event) => {
          // Without this, the browser would also try to follow the address itself.
          event.preventDefault()
          openNoteLink(href)
        }}
        onMouseEnter={(event) => {
          clearTimeout(timer.current)
          setCard(getCardPosition(event.currentTarget))
        }}
        onMouseLeave={hideSoon}
        className={clsx(state.hasFailed && 'is-missing-note')}
      >
        {titleMode === 'auto'
          ? (titleOf(state, t('links.untitled')) ?? (state.isLoading ? t('links.loading') : children))
          : children}
      </a>
      {card &&
        createPortal(
          // biome-ignore lint/a11y/noStaticElementInteractions: keeps the card open while the pointer is on it
          <span
            onMouseEnter={() => clearTimeout(timer.current)}
            onMouseLeave={() => setCard(null)}
            style={card}
            className="ui-panel fixed z-popover block w-80 animate-fade-in"
          >
            <NoteLinkPreviewCard href={href} compact />
          </span>,
          document.body,
        )}
    </>
  )
}

/**
 * Returns null without data, so that the caller can fall back to the loading text or the stored
 * link text. A link to a block gives a label such as `Plan > Goals`, with at most 48 characters of
 * the block.
 */
function titleOf({ data }: NoteLinkResolutionState, untitled: string): string | null {
  if (!data) return null
  const { note, block } = data
  const title = note.title || untitled
  return block ? `${title} > ${block.plainText.slice(0, maxBlockTextLength)}` : title
}
