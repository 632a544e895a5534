/*
 * Lets the user find and choose a file already stored on the server, showing the newest ones until
 * something is typed. Opening the dialog or changing the query starts a delayed request whose
 * answer fills the list, and only the newest request may change the state. Keyboard focus is meant
 * to stay in the search field: the list is driven through one active index, which arrow keys and
 * mouse movement both set. Enter or a click hands the file to the caller.
 */
import clsx from 'clsx'
import { CloudOff, FileSearch, Search, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { LibraryFile } from '@/api/routes/files'
import { t as translate } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { formatBytes } from '@/lib/formatBytes'
import { isComposing } from '@/lib/isComposing'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { Badge } from '@/ui/Badge'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Spinner } from '@/ui/Spinner'
import { FileTypeIcon } from './FileTypeIcon'
import './texts'

/**
 * The parent controls visibility. Choosing a file does not close the dialog by itself.
 */
interface AttachmentLibraryPickerProps {
  open: boolean
  onClose(): void
  /** The caller closes the picker. */
  onSelect(file: LibraryFile): void
}

/**
 * Only the first page is requested, so older files are reached by searching and not by scrolling
 * further.
 */
const filesPerPage = 50
/**
 * Milliseconds without a further change before a typed query is sent.
 */
const searchDelay = 180

/** A dialog for selecting a file that is already on the server. */
export function AttachmentLibraryPicker({ open, onClose, onSelect }: AttachmentLibraryPickerProps) {
  const { t } = useTranslation()
  // Holds the text as typed, including spaces; it is trimmed only for the request and the label.
  const [query, setQuery] = useState('')
  // Keeps the previous results while a new request runs, so the list doesn't go blank between
  // keystrokes.
  const [files, setFiles] = useState<readonly LibraryFile[]>([])
  // Starts as true so that the empty message doesn't flash up before the first answer.
  const [isLoading, setLoading] = useState(true)
  const [error, setError] = useState('')
  // Index into files of the highlighted row, the one Enter would choose.
  const [activeIndex, setActiveIndex] = useState(0)
  const [beginRequest] = useState(trackLatestRequest)
  const field = useRef<HTMLInputElement>(null)
  // Prefix of the option ids, such as listId followed by "-3". The search field's
  // aria-activedescendant and the scrolling effect find the active row by this id, so both must
  // build it the same way.
  const listId = useId()

  // Starts each opening afresh. If an old query is left over, the effect below first schedules a
  // search for it, but the re-render with the cleared query cancels that timer before it fires.
  useEffect(() => {
    if (!open) return
    setQuery('')
    setActiveIndex(0)
  }, [open])

  // Loads the list for the current query. Each change of the query cleans up the previous run
  // first, so fast typing leads to one request after the last keystroke.
  useEffect(() => {
    if (!open) return
    const isLatest = beginRequest()
    // At once, so that Enter can't choose one of the previous results.
    setLoading(true)
    const search = async () => {
      setError('')
      const q = query.trim()
      try {
        const page = { page: 1, pageSize: filesPerPage, sort: 'created_desc' } as const
        // A blank query spreads nothing, so the request carries no q at all and returns the newest
        // files.
        const { items } = await api.files.list({ ...(q && { q }), ...page })
        if (!isLatest()) return
        setFiles(items)
        // The old index could lie beyond the end of a shorter result list.
        setActiveIndex(0)
      } catch (error) {
        if (!isLatest()) return
        console.error('[AttachmentLibraryPicker] load failed:', error)
        // Removes the rows of the previous query, which would otherwise stand below the error
        // message.
        setFiles([])
        setError(messageOf(error, translate('tiptap.attachmentLibraryLoadFailed')))
      }
      // Outdated requests have returned above, so they can't end the loading state that belongs to
      // a newer one.
      setLoading(false)
    }
    // Opening the dialog and clearing the field load without the delay, since no further typing is
    // expected.
    const timer = setTimeout(search, query ? searchDelay : 0)
    return () => {
      // Stops a search that hasn't started; the call after it makes one already under way ignore
      // its result.
      clearTimeout(timer)
      beginRequest()
    }
  }, [open, query, beginRequest])

  // The options never receive focus, so the browser doesn't scroll to them on its own. The
  // "nearest" setting leaves the list still if the row is already visible. With an empty list no
  // element is found and nothing happens.
  useEffect(() => {
    document.getElementById(`${listId}-${activeIndex}`)?.scrollIntoView({ block: 'nearest' })
  }, [activeIndex, listId])

  // Handles the list's keys from within the search field. Keys it doesn't use return before
  // preventDefault and keep their normal effect on the text.
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent) || isLoading || files.length === 0) return
    // Undefined for keys other than the two arrows, which sends them on to the Enter check.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const chosen = files[activeIndex]
    // Wraps around at both ends. With 3 files, up from 0 gives (0 - 1 + 3) % 3 = 2, and down from
    // 2 gives (2 + 1 + 3) % 3 = 0. Adding the length matters because % would keep the sign of -1.
    if (step) setActiveIndex((activeIndex + step + files.length) % files.length)
    else if (event.key === 'Enter' && chosen) onSelect(chosen)
    else return
    // Keeps the arrows from moving the text cursor while they move the highlight.
    event.preventDefault()
  }

  // Uses the trimmed text like the request does, so a query of spaces is still labelled as recent
  // files. The count covers the loaded rows, not all matches on the server.
  const label = query.trim()
    ? t('tiptap.attachmentSearchResults', { count: files.length })
    : t('tiptap.attachmentRecentFiles')
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      size="md"
      icon={<FileSearch />}
      title={t('tiptap.attachmentLibraryTitle')}
      description={t('tiptap.attachmentLibrarySubtitle')}
      initialFocus={field}
      className="h-[82dvh] md:h-[min(620px,82dvh)]"
    >
      <div className="sticky top-0 z-1 -mx-5 bg-elevated px-5">
        <div className="relative">
          <Search className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-faint" />
          <Input
            ref={field}
            role="combobox"
            aria-expanded
            aria-controls={listId}
            aria-activedescendant={files.length > 0 ? `${listId}-${activeIndex}` : undefined}
            aria-label={t('tiptap.attachmentSearchPlaceholder')}
            placeholder={t('tiptap.attachmentSearchPlaceholder')}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            onKeyDown={onKeyDown}
            className="px-8!"
          />
          <span className="absolute top-1/2 right-1 flex -translate-y-1/2 items-center text-tertiary">
            {isLoading && <Spinner className="mr-1.5 size-3.5" />}
            {!isLoading && query && (
              <IconButton label={t('common.clear')} onClick={() => setQuery('')}>
                <X />
              </IconButton>
            )}
          </span>
        </div>
        <p className="ui-caption flex justify-between py-2">
          <span>{label}</span>
          <span className="font-normal max-md:hidden">{t('tiptap.attachmentPickerHint')}</span>
        </p>
      </div>
      {error && <EmptyState failed icon={<CloudOff />} title={error} />}
      {!error && !isLoading && files.length === 0 && (
        <EmptyState icon={<FileSearch />} title={t('tiptap.attachmentLibraryEmpty')} />
      )}
      <div id={listId} role="listbox" aria-label={label} className="-mx-2">
        {files.map((file, index) => (
          <Row
            key={file.id}
            id={`${listId}-${index}`}
            file={file}
            active={index === activeIndex}
            onHover={() => setActiveIndex(index)}
            onSelect={() => onSelect(file)}
          />
        ))}
      </div>
    </Dialog>
  )
}

interface RowProps {
  id: string
  file: LibraryFile
  active: boolean
  /**
   * Called on mouse movement only while the row isn't active, so moving within the highlighted row
   * causes no further state updates.
   */
  onHover(): void
  onSelect(): void
}

/**
 * One option of the list. It takes no focus and only reports mouse actions; the picker decides
 * which row is active.
 */
function Row({ id, file, active, onHover, onSelect }: RowProps) {
  const { filename, mimeType, size, primaryNote, category } = file
  // Picks the badge text. "photo.jpeg" has its last dot at 5 and gives "JPEG"; an extension over 8
  // characters is cut, so "app.properties" gives "PROPERTI". A name without a dot shows the
  // category instead.
  const dotIndex = filename.lastIndexOf('.')
  // Carries its own separator, so a file without a titled note leaves no stray dot after the size.
  const note = primaryNote?.title ? ` · ${primaryNote.title}` : ''
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the search field handles the keyboard for the list
    // biome-ignore lint/a11y/useFocusableInteractive: as above
    <div
      id={id}
      role="option"
      aria-selected={active}
      title={filename}
      onMouseMove={() => active || onHover()}
      onClick={onSelect}
      className={clsx('flex h-12 items-center gap-3 rounded-button px-2', active && 'bg-active')}
    >
      <FileTypeIcon mimeType={mimeType} className="size-[18px] text-tertiary" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{filename}</span>
        <span className="block truncate text-tertiary text-xs tabular-nums">
          {formatBytes(size, { decimals: 1, wholeFrom: 10, largestUnit: 'GB' }) + note}
        </span>
      </span>
      <Badge>
        {dotIndex === -1
          ? category
          : filename
              .slice(dotIndex + 1)
              .slice(0, 8)
              .toUpperCase()}
      </Badge>
    </div>
  )
}
