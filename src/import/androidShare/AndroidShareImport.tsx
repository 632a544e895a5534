import clsx from 'clsx'
import { Check, CircleAlert, FileText, Image, Import } from 'lucide-react'
import { type ReactNode, useEffect, useId, useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { announce } from '@/lib/events'
import { formatBytes } from '@/lib/formatBytes'
import {
  cancelShareUpload,
  completeShareItems,
  discardSharePayload,
  isShareImportAvailable,
  onShareUploadProgress,
  type ShareImportItem,
  type ShareImportPayload,
} from '@/platform/shareImport'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { Field } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { SearchField } from '@/ui/SearchField'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import {
  type FollowItem,
  forgetShare,
  importShareIntoNote,
  NothingImported,
  readyItems,
  type ShareTarget,
  saveSharedFiles,
} from './importShare'
import { cleanShareText, defaultShareTitle, hasShareText } from './shareText'
import { useShareQueue } from './useShareQueue'
import { useShareTargets } from './useShareTargets'

const words = {
  title: ['导入到 Sorna Note', 'Import into Sorna Note'],
  otherApp: ['其他应用', 'Another app'],
  several: ['多文件分享', 'Several files'],
  share: ['系统分享', 'Shared'],
  view: ['用 Sorna 打开', 'Opened with Sorna'],
  outside: ['外部导入', 'From outside'],
  later: ['稍后处理', 'Later'],
  text: ['分享文字', 'Shared text'],
  leaveOut: ['忽略不可导入项', 'Leave out what can’t be imported'],
  corrected: ['已纠正来源 MIME', 'type corrected'],
  way: ['保存方式', 'Save as'],
  files: ['保存到文件管理', 'Files'],
  filesHint: ['稍后再插入笔记', 'For notes to come'],
  existing: ['插入已有笔记', 'Existing note'],
  existingHint: ['追加到正文末尾', 'At its end'],
  new: ['新建笔记并插入', 'New note'],
  newHint: ['自动生成标题', 'With a title'],
  space: ['目标空间', 'Space'],
  personal: ['🏠 个人空间', '🏠 Personal'],
  folder: ['附件目录', 'Folder'],
  unfiled: ['未归档文件', 'Unfiled'],
  notebook: ['目标笔记本', 'Notebook'],
  noNotebook: ['暂无可写笔记本', 'No notebook you can write in'],
  note: ['选择已有笔记', 'Note'],
  search: ['搜索笔记标题', 'Search titles'],
  untitled: ['无标题', 'Untitled'],
  noNote: ['没有匹配的笔记', 'No such note'],
  newTitle: ['新笔记标题', 'Title of the new note'],
  textStays: [
    '文件管理只保存二进制文件；分享文字会继续保留，之后仍可选择“新建笔记并插入”。',
    'Only files go into the library. The text keeps waiting here, and can become a note afterwards.',
  ],
  discard: ['放弃', 'Discard'],
  cancelUpload: ['取消上传', 'Cancel upload'],
  busy: ['正在导入', 'Importing'],
  saveFiles: ['保存文件', 'Save files'],
  import: ['导入笔记', 'Import'],
  uploaded: ['已上传', 'Uploaded'],
  discardTitle: ['放弃这次外部导入？', 'Discard what was shared?'],
  discardText: [
    '已复制到 Sorna 私有目录的临时文件会被删除，此操作无法恢复。',
    'The copies of its files that this app holds are deleted. This can’t be undone.',
  ],
  discardNow: ['放弃并清理', 'Discard'],
  filesFailed: ['文件保存失败，可检查服务器后重试', 'No file was saved. Check the server and try again'],
  textWaits: ['分享文字仍保留在待导入队列，可继续插入笔记', 'The shared text still waits, and can go into a note'],
  nothing: ['没有文件上传成功，未导入任何内容', 'No file could be uploaded, so nothing was imported'],
  noEmptyNote: ['没有文件上传成功，未保留空笔记', 'No file could be uploaded, so no empty note was kept'],
  made: ['已新建笔记并导入', 'Imported into a new note'],
  inserted: ['已插入笔记', 'Added to the note'],
  failed: ['导入笔记失败', 'The import failed'],
} as const

type Text = (key: keyof typeof words) => string

const MOST_TITLES = 50

/** Takes in what other apps have shared, one share after the other. */
export function AndroidShareImport() {
  return isShareImportAvailable() ? <Shares /> : null
}

function Shares() {
  const { current, count, look, putOff } = useShareQueue()
  if (!current) return null
  return (
    <ShareDialog key={current.id} payload={current} others={count - 1} look={look} onLater={() => putOff(current.id)} />
  )
}

interface ShareDialogProps {
  payload: ShareImportPayload
  others: number
  look(): Promise<void>
  onLater(): void
}

interface Upload {
  state: 'uploading' | 'success' | 'error'
  percent: number
  error?: string | undefined
}

function ShareDialog({ payload, others, look, onLater }: ShareDialogProps) {
  const { text, isChinese } = useInlineTexts(words)
  const ready = readyItems(payload)
  const [chosen, setChosen] = useState<ShareTarget['kind']>(ready.length > 0 ? 'new' : 'existing')
  // Once its files are saved, only a note can take the words.
  const kind = chosen === 'files' && ready.length === 0 ? 'new' : chosen
  const [title, setTitle] = useState(() => defaultShareTitle(payload))
  const [search, setSearch] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [uploads, setUploads] = useState<Readonly<Record<string, Upload>>>({})
  const targets = useShareTargets(payload.id, kind)
  const items = payload.items ?? []
  const hasText = hasShareText(payload)
  const running = Object.keys(uploads).find((id) => uploads[id]?.state === 'uploading')

  useEffect(
    () =>
      onShareUploadProgress(({ itemId, percent = 0 }) =>
        setUploads((before) => {
          const upload = before[itemId]
          // The last figures may come after the answer.
          if (upload?.state !== 'uploading') return before
          return { ...before, [itemId]: { ...upload, percent: Math.min(Math.max(percent, 0), 100) } }
        }),
      ),
    [],
  )
  const follow: FollowItem = (id, state, error) =>
    setUploads((before) => ({ ...before, [id]: { state, percent: state === 'success' ? 100 : 0, error } }))
  const andFailed = (failed: number) =>
    failed === 0
      ? ''
      : isChinese
        ? `，${failed} 个文件失败可重试`
        : `; ${failed} ${failed === 1 ? 'file' : 'files'} failed and can be tried again`

  const saveFiles = async () => {
    const { saved, failed } = await saveSharedFiles(payload, targets, follow)
    if (saved === 0) return toast.error(text('filesFailed'))
    const rest =
      failed === 0 ? '' : isChinese ? `，${failed} 个失败可重试` : `; ${failed} failed and can be tried again`
    toast.success((isChinese ? `已保存 ${saved} 个文件` : `Files saved: ${saved}`) + rest)
    if (hasText) toast.info(text('textWaits'))
  }
  const importIntoNote = async (kind: 'existing' | 'new') => {
    const { workspaceId, notebookId, noteId } = targets
    const target = kind === 'new' ? { kind, workspaceId, notebookId, title } : { kind, workspaceId, noteId }
    const done = await importShareIntoNote(payload, target, follow)
    announce('sorna:open-note', { noteId: done.noteId })
    announce('sorna:notes-changed', { noteId: done.noteId })
    if (kind === 'new') announce('sorna:knowledge-tree-changed', { reason: 'android-share-note-created' })
    toast.success(text(kind === 'new' ? 'made' : 'inserted') + andFailed(done.failed))
  }
  const run = async () => {
    setBusy(true)
    try {
      if (kind === 'files') await saveFiles()
      else await importIntoNote(kind)
    } catch (error) {
      if (error instanceof NothingImported) toast.error(text(kind === 'new' ? 'noEmptyNote' : 'nothing'))
      else {
        console.error('[AndroidShareImport] import failed', error)
        toast.error((error instanceof Error && error.message) || text('failed'))
      }
    }
    await look()
    setBusy(false)
  }
  const discard = async () => {
    const isSure = await showConfirmDialog({
      title: text('discardTitle'),
      description: text('discardText'),
      confirmText: text('discardNow'),
      danger: true,
    })
    if (!isSure) return
    await forgetShare(payload.id)
    await tellFailure(discardSharePayload(payload.id))
    await look()
  }
  const leaveOut = async () => {
    const ids = items.filter((item) => !ready.includes(item)).map(({ id }) => id)
    await tellFailure(completeShareItems(payload.id, ids))
    await look()
  }

  const hasContent = ready.length > 0 || hasText
  const isReady = {
    files: ready.length > 0,
    existing: targets.noteId !== '' && hasContent,
    new: targets.notebookId !== '' && hasContent,
  }[kind]
  const action = payload.action ?? ''
  const source = action.endsWith('SEND_MULTIPLE')
    ? 'several'
    : action.endsWith('SEND')
      ? 'share'
      : action.endsWith('VIEW')
        ? 'view'
        : 'outside'

  return (
    <Dialog
      open
      onOpenChange={onLater}
      dismissible={!isBusy}
      closeLabel={text('later')}
      icon={<Import />}
      title={text('title')}
      description={
        <>
          {`${payload.sourceLabel || text('otherApp')} · ${text(source)}`}
          {others > 0 && (
            <span className="ml-2 rounded-full bg-hover px-2 py-0.5 text-sm">
              {isChinese ? `还有 ${others} 项待处理` : `${others} more waiting`}
            </span>
          )}
        </>
      }
      footer={
        <>
          <Button variant="ghost" disabled={isBusy} className="mr-auto" onClick={() => void discard()}>
            {text('discard')}
          </Button>
          {running && (
            <Button variant="outline" onClick={() => void tellFailure(cancelShareUpload(running))}>
              {text('cancelUpload')}
            </Button>
          )}
          <Button busy={isBusy || targets.isLoading} disabled={!isReady} onClick={() => void run()}>
            {text(isBusy ? 'busy' : kind === 'files' ? 'saveFiles' : 'import')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        {payload.captureError && (
          <p role="alert" className="rounded-button bg-danger-muted px-3 py-2 text-danger text-sm">
            {payload.captureError}
          </p>
        )}
        {hasText && <SharedWords payload={payload} heading={text('text')} />}
        {items.length > 0 && (
          <section>
            <header className="flex min-h-8 items-center justify-between gap-2">
              <h3 className="font-medium text-sm">
                {isChinese ? `文件（${items.length}）` : `Files (${items.length})`}
              </h3>
              {ready.length < items.length && (
                <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void leaveOut()}>
                  {text('leaveOut')}
                </Button>
              )}
            </header>
            <ul className="space-y-1.5">
              {items.map((item) => (
                <ItemRow key={item.id} item={item} upload={uploads[item.id]} text={text} />
              ))}
            </ul>
          </section>
        )}
        <Ways value={kind} onChange={setChosen} hasFiles={ready.length > 0} text={text} />
        <Field label={text('space')}>
          {(id) => (
            <Select
              id={id}
              value={targets.workspaceId}
              onValueChange={targets.setWorkspaceId}
              disabled={isBusy || targets.isLoading}
              options={[
                { value: 'personal', label: text('personal') },
                ...targets.workspaces.map(({ id, icon, name }) => ({ value: id, label: `${icon || '🏢'} ${name}` })),
              ]}
            />
          )}
        </Field>
        {kind === 'files' ? (
          <Field label={text('folder')}>
            {(id) => (
              <Select
                id={id}
                value={targets.folderId}
                onValueChange={targets.setFolderId}
                disabled={isBusy || targets.isLoading}
                options={[
                  { value: '', label: text('unfiled') },
                  ...targets.folders.map(({ id, name, fileCount = 0 }) => ({
                    value: id,
                    label: isChinese ? `${name}（${fileCount}）` : `${name} (${fileCount})`,
                  })),
                ]}
              />
            )}
          </Field>
        ) : (
          <Field label={text('notebook')}>
            {(id) => (
              <Select
                id={id}
                value={targets.notebookId}
                onValueChange={targets.setNotebookId}
                disabled={isBusy || targets.isLoading}
                options={
                  targets.notebooks.length === 0
                    ? [{ value: '', label: text('noNotebook') }]
                    : targets.notebooks.map(({ id, icon, name }) => ({ value: id, label: `${icon || '📓'} ${name}` }))
                }
              />
            )}
          </Field>
        )}
        {kind === 'existing' && (
          <Field label={text('note')}>
            {(id) => (
              <>
                <SearchField
                  id={id}
                  label={text('note')}
                  placeholder={text('search')}
                  value={search}
                  onChange={setSearch}
                />
                <NoteChoice {...targets} search={search} disabled={isBusy} text={text} />
              </>
            )}
          </Field>
        )}
        {kind === 'new' && (
          <Field label={text('newTitle')}>
            {(id) => (
              <Input
                id={id}
                value={title}
                maxLength={255}
                disabled={isBusy}
                onChange={(event) => setTitle(event.target.value)}
              />
            )}
          </Field>
        )}
        {kind === 'files' && hasText && (
          <p className="rounded-button bg-warning-muted px-3 py-2 text-sm">{text('textStays')}</p>
        )}
      </div>
    </Dialog>
  )
}

async function tellFailure(work: Promise<unknown>): Promise<void> {
  try {
    await work
  } catch (error) {
    toast.error(error instanceof Error ? error.message : String(error))
  }
}

function SharedWords({ payload: { subject, text, url }, heading }: { payload: ShareImportPayload; heading: string }) {
  const [title, body, address] = [subject, text, url].map(cleanShareText)
  return (
    <section className="rounded-card bg-surface px-3 py-2">
      <h3 className="text-sm text-tertiary">{heading}</h3>
      {title && <p className="break-words font-medium">{title}</p>}
      {body && <p className="line-clamp-5 whitespace-pre-line break-words">{body}</p>}
      {address && address !== body && <p className="truncate text-accent-strong">{address}</p>}
    </section>
  )
}

function ItemRow({ item, upload, text }: { item: ShareImportItem; upload: Upload | undefined; text: Text }) {
  const { name, mimeType, size, sourceSize, mimeMismatch, status } = item
  const isUnfit = status !== 'ready'
  const Icon = isUnfit ? CircleAlert : mimeType?.startsWith('image/') ? Image : FileText
  const error = upload?.error || item.error
  const about = [
    mimeType || 'application/octet-stream',
    formatBytes(size || sourceSize, { wholeFrom: 10, largestUnit: 'GB' }),
  ]
  if (mimeMismatch) about.push(text('corrected'))
  return (
    <li className={clsx('rounded-card border px-3 py-2', (isUnfit || upload?.state === 'error') && 'border-danger')}>
      <div className="flex items-center gap-3">
        <Icon className={clsx('size-[18px] shrink-0', isUnfit ? 'text-danger' : 'text-tertiary')} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{name}</span>
          <span className="block truncate text-sm text-tertiary">{about.join(' · ')}</span>
        </span>
        {upload?.state === 'success' && <Check aria-label={text('uploaded')} className="size-4 text-success" />}
        {upload?.state === 'error' && <CircleAlert aria-hidden className="size-4 text-danger" />}
        {upload?.state === 'uploading' && (
          <span className="flex items-center gap-1.5 text-sm tabular-nums">
            <Spinner className="size-3.5" />
            {`${Math.round(upload.percent)}%`}
          </span>
        )}
      </div>
      {error && <p className="pt-1 text-danger text-sm">{error}</p>}
      {upload?.state === 'uploading' && (
        <span aria-hidden className="mt-1.5 block h-1 overflow-hidden rounded-full bg-hover">
          <span className="block h-full bg-accent" style={{ width: `${upload.percent}%` }} />
        </span>
      )}
    </li>
  )
}

interface WaysProps {
  value: ShareTarget['kind']
  onChange(kind: ShareTarget['kind']): void
  hasFiles: boolean
  text: Text
}

function Ways({ value, onChange, hasFiles, text }: WaysProps) {
  const name = useId()
  return (
    <fieldset>
      <legend className="pb-1.5 text-secondary">{text('way')}</legend>
      <div className="grid grid-cols-3 gap-2">
        {(['files', 'existing', 'new'] as const).map((kind) => (
          <label
            key={kind}
            className={clsx(
              'relative flex cursor-pointer flex-col rounded-card border px-2.5 py-2 has-disabled:cursor-default has-disabled:opacity-60',
              'has-focus-visible:outline-2 has-focus-visible:outline-accent',
              kind === value ? 'border-accent bg-active' : 'border-line hover:bg-hover',
            )}
          >
            <input
              type="radio"
              name={name}
              checked={kind === value}
              disabled={kind === 'files' && !hasFiles}
              onChange={() => onChange(kind)}
              className="pointer-events-none absolute opacity-0"
            />
            <span className="font-medium">{text(kind)}</span>
            <span className="text-sm text-tertiary">{text(`${kind}Hint`)}</span>
          </label>
        ))}
      </div>
    </fieldset>
  )
}

interface NoteChoiceProps extends Pick<ReturnType<typeof useShareTargets>, 'notes' | 'noteId' | 'setNoteId'> {
  search: string
  disabled: boolean
  text: Text
}

/** What is chosen stays chosen, and in view, whatever is searched for. */
function NoteChoice({ notes, noteId, setNoteId, search, disabled, text }: NoteChoiceProps): ReactNode {
  const wanted = search.trim().toLowerCase()
  const found = notes.filter(({ title }) => title.toLowerCase().includes(wanted))
  const chosen = notes.filter(({ id }) => id === noteId)
  const offered = [...chosen, ...found.filter(({ id }) => id !== noteId).slice(0, MOST_TITLES)]
  return (
    <div className="mt-1 max-h-44 overflow-y-auto rounded-card border p-1">
      {offered.map(({ id, title }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === noteId}
          disabled={disabled}
          onClick={() => setNoteId(id)}
          className="ui-menu-item aria-pressed:bg-active aria-pressed:font-medium"
        >
          <span className="min-w-0 flex-1 truncate">{title || text('untitled')}</span>
          {id === noteId && <Check className="size-4" />}
        </button>
      ))}
      {found.length === 0 && <p className="px-2 py-1.5 text-sm text-tertiary">{text('noNote')}</p>}
    </div>
  )
}
