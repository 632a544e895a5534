/*
 * Draws the panel's rows from two sources: queued writes, which come first and have their own
 * component, and refused tasks. Retrying a write goes through the parent's callbacks, because the
 * parent holds the busy state and sends the queue. Discarding a write goes straight to the queue
 * helpers, while tasks are retried and discarded through the `tasks` object. The footer exports
 * diagnostics and offers to retry everything if at least one write allows it.
 */
import { Download, RefreshCw, X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { downloadSyncDiagnostics } from '@/data/syncDiagnostics'
import type { OfflineQueueItem } from '@/offline'
import { type AppState, useAppSnapshot } from '@/shell/store'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { ScrollArea } from '@/ui/ScrollArea'
import { describeItem, discardAfterConfirmation, isRetryable } from './queuedItems'
import type { RefusedTasks } from './useRefusedTasks'

interface UnsyncedPanelProps {
  items: readonly OfflineQueueItem[]
  /**
   * While this is false, the retry buttons are disabled. Discarding and exporting don't depend on
   * it.
   */
  isOnline: boolean
  /**
   * Ids from `items` whose own retry is running. Refused tasks don't appear here, so their buttons
   * have no busy state.
   */
  retryingIds: ReadonlySet<string>
  /**
   * Affects the footer's button. The rows don't turn busy with it.
   */
  isRetryingAll: boolean
  onRetry(id: string): void
  /**
   * Offered if `items` has a retryable entry. Refused tasks don't count towards that: with nothing
   * but refused tasks listed, the footer has just the export.
   */
  onRetryAll(): void
  onClose(): void
  /**
   * An orphan is saved as a new task through the same `retry` call, just under another button
   * label. An empty title or message is replaced by a general text, and without `text` the
   * paragraph is left out.
   */
  tasks: RefusedTasks
}

/** Lists the changes that the server doesn't have yet. */
export function UnsyncedPanel({
  items,
  isOnline,
  retryingIds,
  isRetryingAll,
  onRetry,
  onRetryAll,
  onClose,
  tasks,
}: UnsyncedPanelProps) {
  const { t } = useTranslation()
  return (
    <section
      aria-label={t('offline.panel.title')}
      className="ui-panel flex max-h-[min(620px,72dvh)] w-full animate-rise-in flex-col"
    >
      <header className="flex items-start gap-2 border-line border-b py-2.5 pr-2 pl-4">
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold text-md">{t('offline.panel.title')}</h2>
          <p className="text-sm text-tertiary">{t('offline.panel.text')}</p>
        </div>
        <IconButton label={t('offline.panel.close')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <ScrollArea className="max-h-[480px] flex-1 divide-y divide-line px-4">
        {items.map((item) => (
          <UnsyncedItem
            key={item.id}
            item={item}
            busy={retryingIds.has(item.id)}
            isOnline={isOnline}
            onRetry={() => onRetry(item.id)}
          />
        ))}
        {tasks.refused.map(({ id, title, message, text, isOrphan }) => (
          <article key={id} className="py-3">
            <div className="flex items-center gap-2">
              <h3 className="min-w-0 flex-1 truncate font-medium">{title || t('tasks.title')}</h3>
              <Button
                size="sm"
                variant="outline"
                icon={isOrphan ? undefined : <RefreshCw />}
                disabled={!isOnline}
                onClick={() => void tasks.retry(id)}
              >
                {t(isOrphan ? 'tasks.saveAsNew' : 'offline.panel.retry')}
              </Button>
              <Button size="sm" variant="ghost" onClick={() => void tasks.discard(id)}>
                {t('offline.panel.discard')}
              </Button>
            </div>
            {text && (
              <p className="mt-1 max-h-60 select-text overflow-y-auto whitespace-pre-wrap break-words text-secondary">
                {text}
              </p>
            )}
            <p className="mt-1 text-sm text-tertiary">{message || t('tasks.refused')}</p>
          </article>
        ))}
      </ScrollArea>
      <footer className="flex flex-wrap justify-end gap-2 border-line border-t px-3 py-2.5">
        <Button size="sm" variant="ghost" icon={<Download />} onClick={downloadSyncDiagnostics}>
          {t('offline.panel.export')}
        </Button>
        {items.some(isRetryable) && (
          <Button size="sm" icon={<RefreshCw />} busy={isRetryingAll} disabled={!isOnline} onClick={onRetryAll}>
            {t('offline.indicator.retry')}
          </Button>
        )}
      </footer>
    </section>
  )
}

interface UnsyncedItemProps {
  item: OfflineQueueItem
  busy: boolean
  isOnline: boolean
  /**
   * Takes no id, since the panel has already bound it to this item.
   */
  onRetry(): void
}

/**
 * A write that can't be retried keeps its retry button, disabled and with a tooltip giving the
 * reason, and gets a discard button in addition. A retryable one has no discard button, so it
 * can't be dropped from here.
 */
function UnsyncedItem({ item, busy, isOnline, onRetry }: UnsyncedItemProps) {
  const { t } = useTranslation()
  // Gives a getter, which is called during render to look up the title.
  const getState = useAppSnapshot()
  // The title found in the store is the fallback for a change that carries none, such as pinning a
  // note.
  const { title, type, preview, status } = describeItem(item, findTitle(getState(), item.noteId))
  const canRetry = isRetryable(item)
  // In the technical details, the version is tested by type and not by truthiness, so a version of
  // 0 is shown too. An empty error code leaves its line out.
  return (
    <article className="py-3">
      <div className="flex items-center gap-2">
        <h3 title={title} className="min-w-0 truncate font-medium">
          {title}
        </h3>
        <span className="flex-1 shrink-0 text-quaternary text-xs">{type}</span>
        <Button
          size="sm"
          variant="outline"
          icon={<RefreshCw />}
          busy={busy}
          disabled={!isOnline || !canRetry}
          title={t(canRetry ? 'offline.panel.retryTitle' : 'offline.panel.notRetryable')}
          onClick={onRetry}
        >
          {t('offline.panel.retry')}
        </Button>
        {!canRetry && (
          <Button size="sm" variant="ghost" onClick={() => void discardAfterConfirmation(item)}>
            {t('offline.panel.discard')}
          </Button>
        )}
      </div>
      {preview && <p className="mt-1 line-clamp-3 break-words text-secondary">{preview}</p>}
      <p className="mt-1 text-sm text-tertiary">{status}</p>
      <details className="mt-1 text-quaternary text-xs">
        <summary>{t('offline.panel.technical')}</summary>
        <div className="mt-1 space-y-0.5 break-all">
          <p>{t('offline.panel.noteId', { id: item.noteId })}</p>
          <p>{t('offline.panel.attempts', { count: item.retryCount })}</p>
          {item.errorCode && <p>{t('offline.panel.errorCode', { code: item.errorCode })}</p>}
          {typeof item.serverVersion === 'number' && (
            <p>{t('offline.panel.serverVersion', { version: item.serverVersion })}</p>
          )}
        </div>
      </details>
    </article>
  )
}

/** Finds the title of a note whose queued change doesn't contain it. */
function findTitle({ activeNote, notes, openNoteTabs }: AppState, noteId: string): string | undefined {
  // The first match wins, so the open note's title goes before the one in the list, and that
  // before the tabs. `note?.id` is needed because `activeNote` can be null. The result is
  // undefined if the note is in none of the three.
  return [activeNote, ...notes, ...openNoteTabs].find((note) => note?.id === noteId)?.title
}
