/*
 * Shows the files attached to one note in a dialog, where they can be searched by name, filtered
 * by type, copied as links or opened for details. `load` fetches the list for the note into
 * `files`, and the search, the filter and the counts work on that local copy without asking the
 * server again. Clicking an entry sets `openId`, which the detail drawer receives. The drawer
 * reports a rename or a deletion back, and the panel patches `files` accordingly instead of
 * loading it anew.
 */
import { Check, CloudOff, Info, Link, Paperclip, Search } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api, resolveAttachmentUrl } from '@/api'
import type { LibraryFile } from '@/api/routes/files'
import { AttachmentDetailDrawer } from '@/files/AttachmentDetailDrawer'
import { FileTypeIcon } from '@/files/FileTypeIcon'
import { useToday } from '@/lib/clock'
import { toDateKey, toLocalTime } from '@/lib/dateKeys'
import { formatBytes } from '@/lib/formatBytes'
import { parseServerDate } from '@/lib/serverTime'
import { useLoad } from '@/lib/useLoad'
import { useOpenNote } from '@/notes/commands/openNote'
import { useCopy } from '@/platform/useCopy'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import type { NotePanelProps } from './notePanelProps'
import '@/files/texts'

/**
 * The order here is the order of the filter buttons. Each value is also the end of a text key,
 * `files.image` for example, so a new kind needs a text as well as a branch in
 * `attachmentCategoryOf`.
 */
const kinds = ['all', 'image', 'doc', 'video', 'audio', 'other'] as const
type Kind = (typeof kinds)[number]

export function NoteAttachments({ note, onClose }: NotePanelProps) {
  return <NoteAttachmentsPanel noteId={note.id} noteTitle={note.title} onClose={onClose} />
}

interface NoteAttachmentsPanelProps {
  noteId: string
  noteTitle: string
  onClose(): void
}

export function NoteAttachmentsPanel({ noteId, noteTitle, onClose }: NoteAttachmentsPanelProps) {
  const { t } = useTranslation()
  const openNote = useOpenNote()
  // Undefined while loading and after a failure, whereas an empty array means that the note has no
  // files. The spinner and the two empty states depend on this difference.
  const [files, setFiles] = useState<readonly LibraryFile[]>()
  /** Number of older files, which aren't listed. */
  const [olderCount, setOlderCount] = useState(0)
  const [hasFailed, setFailed] = useState(false)
  const [search, setSearch] = useState('')
  const [kind, setKind] = useState<Kind>('all')
  // Holds an id rather than the file, so the drawer's selection survives when a rename replaces
  // the object in `files`.
  const [openId, setOpenId] = useState<string | null>(null)

  const load = useLoad(
    async (isLatest) => {
      // Clearing everything first makes a retry or a change of note show the spinner instead of
      // the earlier error or list.
      setFailed(false)
      setFiles(undefined)
      setOlderCount(0)
      try {
        // Asks for one page of at most 200 files, newest first, while `total` counts the others
        // too. With 230 files, 200 are listed and `olderCount` becomes 30.
        const { items, total } = await api.files.list({ noteId, pageSize: 200, sort: 'created_desc' })
        // Checked after the wait, because the answer to an earlier request may arrive late and
        // would replace the list of the newer one.
        if (!isLatest()) return
        setFiles(items)
        setOlderCount(total - items.length)
      } catch (error) {
        // A late failure must not put an error above the list that a newer request has loaded.
        if (!isLatest()) return
        console.error('[NoteAttachmentsPanel] load failed:', error)
        setFailed(true)
      }
    },
    [noteId],
  )

  // A file has to pass both the type filter and the search. An empty query is contained in every
  // name, so it filters nothing. Older files beyond the loaded page can't be found here.
  const visibleFiles = useMemo(() => {
    const query = search.trim().toLowerCase()
    return (files ?? []).filter(
      ({ filename, mimeType }) =>
        (kind === 'all' || attachmentCategoryOf(mimeType) === kind) && filename.toLowerCase().includes(query),
    )
  }, [files, kind, search])

  // Counts disregard the search text. The types of older files are unknown, so these add to "all"
  // alone: with 200 loaded and 30 older files, "all" says 230 while the other kinds add up to 200.
  const countFiles = (category: Kind) =>
    category === 'all'
      ? (files?.length ?? 0) + olderCount
      : (files ?? []).filter(({ mimeType }) => attachmentCategoryOf(mimeType) === category).length
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="lg"
      icon={<Paperclip />}
      title={t('files.noteFiles')}
      description={t('files.noteFilesCount', {
        title: noteTitle || t('common.untitledNote'),
        n: countFiles('all'),
      })}
      className="md:h-[min(680px,86dvh)]"
    >
      <div className="sticky top-0 z-1 -mx-5 flex flex-wrap items-center gap-2 bg-elevated px-5 pb-3">
        <div className="relative min-w-44 flex-1">
          <Search className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-faint" />
          <Input
            value={search}
            placeholder={t('files.searchName')}
            aria-label={t('files.searchName')}
            onChange={(event) => setSearch(event.target.value)}
            className="pl-8!"
          />
        </div>
        <SegmentedChoice
          look="plain"
          label={t('files.type')}
          value={kind}
          options={kinds.map((value) => ({ value, label: t(`files.${value}`), count: countFiles(value) }))}
          onChange={setKind}
        />
      </div>
      {hasFailed && (
        <EmptyState
          failed
          icon={<CloudOff />}
          title={t('files.noteFilesFailed')}
          action={<Button onClick={load}>{t('files.retry')}</Button>}
        />
      )}
      {!hasFailed && !files && (
        <div className="grid h-40 place-items-center text-tertiary">
          <Spinner label={t('files.loading')} className="size-5" />
        </div>
      )}
      {files && visibleFiles.length === 0 && (
        <EmptyState
          icon={files.length === 0 ? <Paperclip /> : <Search />}
          title={t(files.length === 0 ? 'files.noNoteFiles' : 'files.noFileMatches')}
          description={t(files.length === 0 ? 'files.noNoteFilesHint' : 'files.noFileMatchesHint')}
        />
      )}
      <ul className="-mx-2">
        {visibleFiles.map((file) => (
          <AttachmentEntry key={file.id} file={file} onOpen={() => setOpenId(file.id)} />
        ))}
      </ul>
      <AttachmentDetailDrawer
        attachmentId={openId}
        canDelete
        onClose={() => setOpenId(null)}
        onJumpToNote={(id) => {
          // The panel closes in either case. If the drawer jumps to the note that the panel
          // belongs to, closing is enough, and no note is opened.
          onClose()
          if (id !== noteId) openNote(id)
        }}
        onAfterDelete={(id) => setFiles((previous) => previous?.filter((file) => file.id !== id))}
        onAfterRename={(id, filename) =>
          setFiles((previous) => previous?.map((file) => (file.id === id ? { ...file, filename } : file)))
        }
      />
    </Dialog>
  )
}

/**
 * Sorts a MIME type into one of the filter kinds, ignoring case. A file without a type ends up in
 * "other", so every file is found under exactly one kind besides "all".
 */
function attachmentCategoryOf(mimeType = ''): Exclude<Kind, 'all'> {
  const type = mimeType.toLowerCase()
  // The part before the slash decides for media: `image/png` gives "image" and returns at once.
  const [family] = type.split('/')
  if (family === 'image' || family === 'video' || family === 'audio') return family
  // This pattern is anchored and takes whole types only. `application/json` matches, but
  // `application/ld+json` does not and becomes "other".
  const isText = family === 'text' || /^application\/(?:pdf|json|xml)$/.test(type)
  // Office types have long names, so a word anywhere in them is enough: `application/vnd.ms-excel`
  // contains "excel" and becomes "doc", while `application/zip` matches nothing and becomes
  // "other".
  return isText || /word|excel|spreadsheet|powerpoint|presentation/.test(type) ? 'doc' : 'other'
}

function AttachmentEntry({ file, onOpen }: { file: LibraryFile; onOpen(): void }) {
  const { t } = useTranslation()
  const { filename, mimeType, size, createdAt, url, thumbnailUrl, category } = file
  // Relies on the file's own `category`, not on `attachmentCategoryOf`. If the picture can't be
  // loaded, this turns false and the type icon stays for as long as the entry is mounted.
  const [hasPicture, setPicture] = useState(category === 'image')
  const today = useToday()
  const { isCopied, copy } = useCopy()
  const copyAddress = async () => {
    // Copies `url` as it is in the record. The picture above needs `resolveAttachmentUrl`, but the
    // copied link is left unresolved. `copy` reports failure by its result, which selects the
    // message.
    if (await copy(url)) toast.success(t('files.relativeCopied'))
    else toast.error(t('files.copyTextFailed'))
  }
  return (
    <li className="ui-host flex items-center gap-1 rounded-button px-2 hover:bg-hover">
      <button type="button" onClick={onOpen} className="flex h-13 min-w-0 flex-1 items-center gap-3 text-left">
        <span className="grid size-9 shrink-0 place-items-center overflow-hidden rounded-[5px] bg-surface text-tertiary">
          {hasPicture ? (
            <img
              src={resolveAttachmentUrl(thumbnailUrl ?? url)}
              alt=""
              loading="lazy"
              onError={() => setPicture(false)}
              className="size-full object-cover"
            />
          ) : (
            <FileTypeIcon mimeType={mimeType} className="size-[18px] stroke-[1.4]" />
          )}
        </span>
        <span className="min-w-0">
          <span className="block truncate font-medium">{filename}</span>
          <span className="block text-tertiary text-xs tabular-nums">
            {formatBytes(size, { decimals: 1, wholeFrom: 10, largestUnit: 'GB' })} ·{' '}
            {dateLabel(createdAt, today, t('files.today'))}
          </span>
        </span>
      </button>
      <span className="ui-tools flex">
        <IconButton label={t('files.copyInNote')} onClick={copyAddress}>
          {isCopied ? <Check className="text-success" /> : <Link />}
        </IconButton>
        <IconButton label={t('files.detailsShort')} onClick={onOpen}>
          <Info />
        </IconButton>
      </span>
    </li>
  )
}

/** Shows the time for files added today, otherwise the date. */
function dateLabel(createdAt: string, today: string, todayLabel: string): string {
  const date = parseServerDate(createdAt)
  // Without a usable date the label is empty, and the entry still shows its size.
  if (!date) return ''
  // Compares calendar days, not elapsed time: shortly after midnight, a file added an hour ago
  // already shows its date.
  return toDateKey(date) === today ? `${todayLabel} ${toLocalTime(date)}` : toDateKey(date)
}
