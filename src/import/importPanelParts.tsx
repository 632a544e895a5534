/*
 * Provides the visible pieces of an import panel and the hooks that accompany an import from its
 * start to its end. The components hold no import state: picked files and toggled rows go to the
 * panel through callbacks, and what they show comes back as props. Progress takes another path:
 * the panel passes updates to a function that drops most of the rapid ones, and an observable
 * value carries the rest to the progress line alone. After the import, one hook reloads the lists
 * in the store and another reports the result to users who are elsewhere by then.
 */
import clsx from 'clsx'
import { ChevronRight, CircleAlert, CircleCheck } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { announce } from '@/lib/events'
import { createObservableValue, type ObservableValue, useObservableValue } from '@/lib/observableValue'
import type { TransferProgress } from '@/lib/transferProgress'
import { toast } from '@/shell/feedback'
import { useAppActions } from '@/shell/store'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { onFirstClick } from '@/ui/onFirstClick'
import { ProgressBar } from '@/ui/ProgressBar'
import { Spinner } from '@/ui/Spinner'
import { VirtualRows } from '@/ui/VirtualRows'
import './texts'

/* Components and hooks that all import panels share. */

export type ImportStatus = 'idle' | 'scanning' | 'ready' | 'importing' | 'done' | 'failed'

/**
 * In pixels. The virtual list and the style of each row both use it; with different values, rows
 * would overlap or leave gaps.
 */
const rowHeight = 46
/** Longer reports would slow the page down. */
const maxLines = 500
/** Milliseconds between two updates of the progress line. */
const progressInterval = 250

export function ImportPanel({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-4">
      <header>
        <h4 className="font-semibold">{title}</h4>
        <p className="mt-0.5 text-sm text-tertiary">{text}</p>
      </header>
      {children}
    </section>
  )
}

interface ImportStatusLineProps {
  text: string
  busy?: boolean
  done?: boolean
  failed?: boolean
}

/**
 * If several flags are set, `busy` decides the icon before `failed`, and `failed` before `done`.
 * Role and colour depend on `failed` alone: screen readers announce an `alert` at once, but a
 * `status` only when they are idle.
 */
export function ImportStatusLine({ text, busy, done, failed }: ImportStatusLineProps) {
  return (
    <p
      role={failed ? 'alert' : 'status'}
      className={clsx('flex gap-2 text-sm [&>svg]:mt-0.5 [&>svg]:size-4 [&>svg]:shrink-0', failed && 'text-danger')}
    >
      {busy ? (
        <Spinner className="text-accent" />
      ) : failed ? (
        <CircleAlert />
      ) : (
        done && <CircleCheck className="text-success" />
      )}
      <span className="min-w-0 wrap-anywhere">{text}</span>
    </p>
  )
}

interface PickerProps {
  label: string
  icon: ReactNode
  /** File types. Without it, the user picks a folder. */
  accept?: string
  variant?: 'default' | 'outline'
  onPick(files: readonly File[]): void
}

export function FilePickerButton({ label, icon, accept, variant, onPick }: PickerProps) {
  const input = useRef<HTMLInputElement>(null)
  // With `accept`, the user picks a single file; without it, a folder with everything in it.
  const folder = accept ? {} : { multiple: true, webkitdirectory: '' }
  return (
    <>
      <Button variant={variant} icon={icon} onClick={onFirstClick(() => input.current?.click())}>
        {label}
      </Button>
      <input
        {...folder}
        ref={input}
        type="file"
        accept={accept}
        aria-label={label}
        onChange={(event) => {
          // Copied before the input is cleared below, since that empties its file list.
          const files = [...(event.target.files ?? [])]
          // So that picking the same files again triggers `change`.
          event.target.value = ''
          // An empty selection is ignored, so `onPick` can rely on at least one file.
          if (files.length > 0) onPick(files)
        }}
        className="hidden"
      />
    </>
  )
}

/**
 * Labels are the keys of the items and must differ. The reversed column shows the value above its
 * label, while the label still comes first for screen readers.
 */
export function ImportStatistics({ items }: { items: readonly (readonly [label: string, value: ReactNode])[] }) {
  return (
    <dl className="grid grid-cols-3 gap-y-3 border-line border-y py-3 sm:flex sm:divide-x sm:divide-line">
      {items.map(([label, value]) => (
        <div key={label} className="flex min-w-0 flex-col-reverse sm:px-4 sm:first:pl-0">
          <dt className="text-tertiary text-xs">{label}</dt>
          <dd className="truncate font-semibold text-md tabular-nums">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

interface ImportRow {
  name: string
  location: string
  detail: string
  selected: boolean
  /** Label of the file's kind, if the list contains several. */
  kind?: string
}

interface ImportRowsProps<T> {
  label: string
  items: readonly T[]
  /** Only called for visible rows, since the list may have thousands. */
  rowOf(item: T): ImportRow
  emptyText: string
  disabled: boolean
  onToggle(item: T): void
}

/**
 * The selection belongs to the caller: a click only calls `onToggle`, and the checkbox changes
 * when `rowOf` returns another `selected`.
 */
export function ImportRows<T>({ label, items, rowOf, emptyText, disabled, onToggle }: ImportRowsProps<T>) {
  const scroller = useRef<HTMLElement>(null)
  // Keeps the ids of the checkboxes distinct if a page has several lists.
  const id = useId()
  if (items.length === 0) return <p className="py-6 text-center text-sm text-tertiary">{emptyText}</p>
  return (
    <section ref={scroller} aria-label={label} className="max-h-72 overflow-y-auto rounded-card border border-line">
      <VirtualRows
        count={items.length}
        rowHeight={rowHeight}
        scroller={scroller}
        row={(index) => {
          const item = items[index]
          // An index without an item, as after the list has become shorter, shows nothing.
          if (!item) return null
          const row = rowOf(item)
          return (
            <label
              key={index}
              htmlFor={`${id}-${index}`}
              style={{ height: rowHeight }}
              className="flex items-center gap-3 border-line border-b px-3 last:border-b-0 hover:bg-hover"
            >
              <Checkbox
                id={`${id}-${index}`}
                aria-label={row.name}
                checked={row.selected}
                disabled={disabled}
                onCheckedChange={() => onToggle(item)}
              />
              <span className="min-w-0 flex-1">
                <span className="block truncate">{row.name}</span>
                {row.location && (
                  <span title={row.location} className="block truncate text-tertiary text-xs">
                    {row.location}
                  </span>
                )}
              </span>
              {row.kind && <Badge>{row.kind}</Badge>}
              <span className="min-w-16 shrink-0 text-right text-sm text-tertiary tabular-nums">{row.detail}</span>
            </label>
          )
        }}
      />
    </section>
  )
}

/** Subscribes to the progress itself, so that the rest of the panel doesn't render again. */
export function ImportProgressLine({ progress }: { progress: ImportProgress }) {
  const currentProgress = useObservableValue(progress)
  // There is no line before the first update, nor after a reset to null.
  if (!currentProgress) return null
  const { message, current, total } = currentProgress
  return (
    <div>
      <p className="flex gap-3 text-secondary text-sm">
        <span title={message} className="min-w-0 flex-1 truncate">
          {message}
        </span>
        <span className="tabular-nums">
          {current}/{total}
        </span>
      </p>
      <ProgressBar label={message} value={current} max={total} className="mt-1.5" />
    </div>
  )
}

/** Lists everything that an import has left out. */
export function ImportReport({ title, lines }: { title?: string; lines: readonly string[] }) {
  const { t } = useTranslation()
  // Panels can show the report unconditionally, since an empty one renders nothing. With 620
  // lines, the default heading says 620, the list has the first 500, and its last entry reads `…
  // +120`. A given title replaces the heading together with its number.
  if (lines.length === 0) return null
  return (
    <details className="group rounded-card border border-line">
      <summary className="flex cursor-pointer list-none items-center gap-2 px-3 py-2 font-medium text-sm">
        <ChevronRight className="size-4 text-tertiary transition-transform group-open:rotate-90" />
        {title ?? `${t('importReport.title')} (${lines.length})`}
      </summary>
      <ul className="max-h-60 overflow-y-auto border-line border-t px-3 py-2 text-secondary text-sm">
        {lines.slice(0, maxLines).map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines never move, and may be the same
          <li key={index} className="py-0.5 wrap-anywhere">
            {line}
          </li>
        ))}
        {lines.length > maxLines && <li className="py-0.5">… +{lines.length - maxLines}</li>}
      </ul>
    </details>
  )
}

export type ImportProgress = ObservableValue<TransferProgress | null>

/** Limits progress updates to one every 250 ms. A new phase is shown at once. */
export function useImportProgress() {
  // Created once and never replaced. Changing its value doesn't render the component that calls
  // this hook, only those that subscribe to it.
  const [progress] = useState((): ImportProgress => createObservableValue<TransferProgress | null>(null))
  const lastUpdate = useRef({ phase: '', time: 0 })
  const updateProgress = useCallback(
    (next: TransferProgress | null) => {
      const { phase, time } = lastUpdate.current
      const now = performance.now()
      // Within a phase, updates at 0, 100, 240 and 260 ms show the first and the last. The others
      // are dropped, not postponed, so a final state is sure to appear only if it has a phase of
      // its own. Null always passes.
      if (next && next.phase === phase && now - time < progressInterval) return
      // Null resets the phase to an empty one, so the next import shows its first update at once
      // even if it starts right away.
      lastUpdate.current = { phase: next?.phase ?? '', time: now }
      progress.set(next)
    },
    [progress],
  )

  // `updateProgress` stays the same function between renders, so it can be a dependency of effects
  // and callbacks.
  return [progress, updateProgress] as const
}

/** Reloads folders, tags and notes after an import. Errors are ignored. */
export function useReloadNotes(): () => Promise<void> {
  const { setNotebooks, setTags, refreshNotes } = useAppActions()
  return async () => {
    const ignoreError = () => {}
    // The server's own event may arrive some seconds later.
    announce('sorna:knowledge-tree-changed', { reason: 'notes-imported', at: Date.now() })
    // Each request handles its own failure: if the folders can't be loaded, the old ones stay, the
    // tags are still set, and the notes are refreshed below.
    await Promise.all([api.getNotebooks().then(setNotebooks, ignoreError), api.getTags().then(setTags, ignoreError)])
    // Comes after folders and tags have been set. The returned promise doesn't wait for it.
    refreshNotes()
  }
}

/** Shows a toast with the result if the user has left the panel. */
export function useEndNotification(): (phase: string, message: string) => void {
  const isMounted = useRef(false)
  // Set here and not as the initial value, because React may run the cleanup and then the effect
  // again for the same component, as strict mode does in development.
  useEffect(() => {
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])

  // Reads the ref when it is called, so an import that still holds this function from an earlier
  // render notices that the panel is gone.
  return (phase, message) => {
    if (isMounted.current) return
    // Both names of a failed end are accepted: `importNotes` reports `error`, while the status of
    // a panel is `failed`. Other phases show nothing.
    if (phase === 'done') toast.success(message)
    else if (phase === 'error' || phase === 'failed') toast.error(message, 0)
  }
}
