/*
 * Draws the state of a loading note: a skeleton while waiting, or a message with a retry button
 * after an error. It keeps no state of its own and derives everything from `state`, where an error
 * takes precedence over `slow`.
 */
import clsx from 'clsx'
import { ChevronLeft, CircleAlert, RefreshCw } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '@/lib/errors'
import type { NoteLoadingState } from '@/shell/store'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { NoteSkeleton } from './NoteSkeleton'

interface NoteLoadingViewProps {
  state: NoteLoadingState
  /** "overlay" covers the container, including the previous note. */
  mode?: 'page' | 'overlay'
  /**
   * Without the header there is no back button either, since it is part of the header.
   */
  hasHeader?: boolean
  onRetry(): void
  /** Shows a way back on phones. */
  onBack?(): void
}

export function NoteLoadingView({ state, mode = 'page', hasHeader = true, onRetry, onBack }: NoteLoadingViewProps) {
  const { t } = useTranslation()
  const loadingLabel = t('editor.noteLoading')
  // `slow` adds a second line to the header, because the first may show the title of the pending
  // note and not say that it is loading. A title of spaces is trimmed to nothing and replaced by
  // the loading label.
  const { error, slow, pendingSummary } = state
  // Stays null without an error. An error whose message is empty gets the general description
  // instead.
  const message = error && messageOf(error)
  return (
    <div
      data-note-loading-state={error ? 'error' : slow ? 'slow' : 'loading'}
      aria-busy={!error}
      aria-live="polite"
      className={clsx(
        'flex flex-col bg-bg transition-opacity duration-150',
        mode === 'overlay' ? 'absolute inset-0 z-30' : 'min-h-0 flex-1',
      )}
    >
      {hasHeader && (
        <header className="flex min-h-11 shrink-0 items-center gap-1 border-line border-b px-5 max-md:min-h-[calc(52px+var(--safe-area-top,0px))] max-md:px-2 max-md:pt-(--safe-area-top,0px)">
          {onBack && (
            <IconButton size="lg" label={t('pane.backToList')} title="" onClick={onBack} className="md:hidden">
              <ChevronLeft />
            </IconButton>
          )}
          <div className="min-w-0">
            <p className="truncate font-medium text-primary max-md:text-lg">
              {pendingSummary?.title.trim() || loadingLabel}
            </p>
            {slow && !error && <p className="text-tertiary text-xs">{loadingLabel}</p>}
          </div>
        </header>
      )}
      {error ? (
        <EmptyState
          failed
          icon={<CircleAlert />}
          title={t('noteList.loadErrorTitle')}
          description={message || t('noteList.loadErrorDesc')}
          action={
            <Button variant="outline" icon={<RefreshCw />} onClick={onRetry}>
              {t('noteList.retryLoad')}
            </Button>
          }
          className="flex-1"
        />
      ) : (
        <NoteSkeleton />
      )}
    </div>
  )
}
