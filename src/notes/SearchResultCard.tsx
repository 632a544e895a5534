/*
 * Draws one search hit as an option of the result list, with title, snippet, match count, folder,
 * day and the field that matched. The card keeps no state of its own: mouse movement and focus
 * report its index, a click reports the hit, and the parent passes back whether the card is
 * active. It is memoised, so the parent's callbacks must keep their identity, or every card would
 * render again with each change.
 */
import clsx from 'clsx'
import { ArrowRight, FileCode, FileText } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { SearchHit } from '@/api/records'
import { formatDay } from '@/lib/formatDate'
import { Highlighted } from './highlight'
import './texts'

interface SearchResultCardProps {
  id: string
  /**
   * A missing or zero match count is shown as 1. If no day can be formatted from `updatedAt`, the
   * raw value is shown.
   */
  hit: SearchHit
  /**
   * Position in the list shown. It is also written to `data-result`, by which the parent finds the
   * card to scroll to.
   */
  index: number
  active: boolean
  pathLabel: string
  /** The query that found this hit. Not the search field's text, or every key press would render all cards again. */
  query: string
  /**
   * Called on mouse movement, not on entry, so that cards that the arrow keys scroll under a
   * resting pointer don't become active.
   */
  onActivate(index: number): void
  onOpen(hit: SearchHit): void
}

/**
 * Covers hits in a single field. The combined case has its own text.
 */
const matchedKeys = { title: 'search.inTitle', content: 'search.inContent' } as const

export const SearchResultCard = memo(function SearchResultCard({
  id,
  hit,
  index,
  active,
  pathLabel,
  query,
  onActivate,
  onOpen,
}: SearchResultCardProps) {
  const { t } = useTranslation()
  const Icon = hit.contentFormat === 'markdown' ? FileCode : FileText
  // Both 'title+content' and a missing value become `null`, which selects the text for both
  // fields.
  const matched = hit.matchedField && hit.matchedField !== 'title+content' ? hit.matchedField : null
  return (
    <button
      type="button"
      id={id}
      role="option"
      aria-selected={active}
      data-result={index}
      onMouseMove={() => !active && onActivate(index)}
      onFocus={() => onActivate(index)}
      onClick={() => onOpen(hit)}
      className={clsx(
        'relative flex w-full gap-3 rounded-card px-3 py-2.5 text-left focus-visible:outline-offset-[-2px]',
        // With hundreds of hits, the browser lays out only the visible ones.
        '[contain-intrinsic-height:auto_110px] [content-visibility:auto]',
        active && 'bg-active',
      )}
    >
      {active && <span aria-hidden className="absolute inset-y-2.5 left-0 w-[3px] rounded-full bg-accent" />}
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-faint" />
      <span className="min-w-0 flex-1">
        <span className="flex items-start gap-2">
          <Highlighted
            html={hit.titleHtml}
            text={hit.title || t('common.untitledNote')}
            query={query}
            className="line-clamp-2 min-w-0 flex-1 break-words font-semibold text-md text-primary"
          />
          <span className="mt-0.5 shrink-0 text-quaternary text-xs">
            {t('search.matches', { count: Math.max(1, hit.matchCount ?? 1) })}
          </span>
          {active && <ArrowRight className="mt-0.5 size-3.5 shrink-0 text-accent-strong max-md:hidden" />}
        </span>
        {(hit.snippetHtml || hit.snippet) && (
          <Highlighted
            html={hit.snippetHtml}
            text={hit.snippet}
            query={query}
            className="mt-1 line-clamp-4 break-words text-secondary"
          />
        )}
        <span className="mt-1.5 flex items-center gap-2 text-quaternary text-xs">
          <span title={pathLabel} className="min-w-0 truncate">
            {pathLabel}
          </span>
          <span aria-hidden>·</span>
          <span className="shrink-0">{formatDay(hit.updatedAt) || hit.updatedAt}</span>
          <span aria-hidden>·</span>
          <span className="shrink-0">{t(matched ? matchedKeys[matched] : 'search.inBoth')}</span>
        </span>
      </span>
    </button>
  )
})
