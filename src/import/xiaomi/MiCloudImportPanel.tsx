import { RefreshCw, Unplug } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import {
  cancelMiCloudImportJob,
  createMiCloudImportJob,
  followMiCloudImportJob,
  getActiveMiCloudImportJob,
  isMiCloudJobFinished,
  type MiCloudImportJob,
  retryFailedMiCloudImport,
} from '@/api/routes/phoneImports'
import { messageOf } from '@/lib/errors'
import { formatSortableDay } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { Field } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { ProgressBar } from '@/ui/ProgressBar'
import { Textarea } from '@/ui/Textarea'
import { HelpBox, HelpLink, HelpSteps } from '../HelpBox'
import { ImportPanel, ImportReport, ImportStatusLine, useReloadNotes } from '../importPanelParts'
import { type Memo, MemoChoice } from '../MemoChoice'
import { clearMiCloudCookie, loadMiCloudCookie, saveMiCloudCookie } from './cookie'
import '../texts'

interface CloudMemo extends Memo {
  id: string
}

/** Imports notes from Xiaomi Cloud. The job runs on the server, also while the page is closed. */
export function MiCloudImportPanel() {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const [cookie, setCookie] = useState(loadMiCloudCookie)
  const [state, setState] = useState<'idle' | 'verifying' | 'loading' | 'ready' | 'importing' | 'done' | 'failed'>(
    'idle',
  )
  const [message, setMessage] = useState('')
  const [memos, setMemos] = useState<readonly CloudMemo[]>([])
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [notebookId, setNotebookId] = useState('')
  const [job, setJob] = useState<MiCloudImportJob | null>(null)
  const followController = useRef<AbortController>(null)
  const isImporting = state === 'importing'

  const showStatus = (next: typeof state, text: string) => {
    setState(next)
    setMessage(text)
  }

  const followJob = async (start: Promise<MiCloudImportJob | null>) => {
    followController.current?.abort()
    const controller = new AbortController()
    followController.current = controller
    const { signal } = controller
    try {
      const startedJob = await start
      if (!startedJob || signal.aborted) return
      showStatus('importing', '')
      showResult(await followMiCloudImportJob(startedJob, setJob, signal))
    } catch (error) {
      if (!signal.aborted) showStatus('failed', messageOf(error, t('miCloud.importFailed')))
    }
  }

  const showResult = ({ status, succeeded, failed, errors, error }: MiCloudImportJob) => {
    if (succeeded > 0) void reload()
    if (status === 'cancelled')
      showStatus(memos.length > 0 ? 'ready' : 'idle', `${t('miCloudImport.cancelled')} ${succeeded}`)
    else if (succeeded === 0) showStatus('failed', errors[0] ?? error ?? t('miCloud.importFailed'))
    else if (failed > 0) showStatus('done', t('miCloud.importPartial', { count: succeeded, errors: failed }))
    else {
      setSelected(new Set())
      showStatus('done', t('miCloud.importSuccess', { count: succeeded }))
    }
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once, when the panel opens
  useEffect(() => {
    // On errors, no job is shown.
    void followJob(getActiveMiCloudImportJob().catch(() => null))
    return () => followController.current?.abort()
  }, [])

  const loadMemos = async (usedCookie: string) => {
    showStatus('loading', t('miCloud.loadingNotes'))
    const { notes } = await api.miCloudNotes(usedCookie)
    const found = notes.map(({ id, title = '', folderName = '', modifyDate }, index) => ({
      key: `${id}:${index}`,
      id: String(id),
      title,
      folder: folderName,
      date: modifyDate ? formatSortableDay(modifyDate) : '',
    }))
    setMemos(found)
    setSelected(new Set(found.map(({ key }) => key)))
    showStatus('ready', t('miCloud.notesLoaded', { count: found.length }))
  }

  const connect = async () => {
    const trimmedCookie = cookie.trim()
    if (!trimmedCookie) {
      showStatus('failed', t('miCloud.cookieRequired'))
      return
    }
    showStatus('verifying', t('miCloud.verifying'))
    try {
      const { valid, error } = await api.miCloudVerify(trimmedCookie)
      if (!valid) {
        showStatus('failed', error || t('miCloud.cookieInvalid'))
        return
      }
      saveMiCloudCookie(trimmedCookie)
      await loadMemos(trimmedCookie)
    } catch (error) {
      showStatus('failed', messageOf(error, t('miCloud.connectFailed')))
    }
  }

  const refresh = () => {
    const saved = loadMiCloudCookie()
    if (saved) loadMemos(saved).catch((error) => showStatus('failed', messageOf(error, t('miCloud.loadFailed'))))
  }

  const disconnect = () => {
    clearMiCloudCookie()
    setCookie('')
    setMemos([])
    setJob(null)
    showStatus('idle', '')
  }

  const run = () => {
    const ids = memos.filter(({ key }) => selected.has(key)).map(({ id }) => id)
    setJob(null)
    showStatus('importing', t('miCloud.importing', { count: ids.length }))
    void followJob(createMiCloudImportJob(loadMiCloudCookie(), ids, notebookId || undefined))
  }

  const cancel = (id: string) => cancelMiCloudImportJob(id).then(setJob, (error) => setMessage(messageOf(error)))

  const needsCookie = memos.length === 0 && state !== 'loading' && !isImporting
  const status = message && (
    <ImportStatusLine
      text={message}
      busy={isImporting || state === 'loading' || state === 'verifying'}
      done={state === 'done'}
      failed={state === 'failed'}
    />
  )
  return (
    <ImportPanel title={t('miCloud.title')} text={t('miCloud.description')}>
      {needsCookie && (
        <>
          <HelpBox title={t('miCloud.howToGetCookie')}>
            <HelpSteps
              title={t('miCloud.helpTitle')}
              steps={[t('miCloud.helpStep1'), t('miCloud.helpStep2'), t('miCloud.helpStep3'), t('miCloud.helpStep4')]}
            />
            <HelpLink href="https://i.mi.com">{t('miCloud.openMiCloud')}</HelpLink>
            <p>{t('miCloud.cookieWarning')}</p>
          </HelpBox>
          <Field label="Cookie">
            {(id) => (
              <Textarea
                id={id}
                rows={3}
                spellCheck={false}
                autoComplete="off"
                placeholder={t('miCloud.cookiePlaceholder')}
                value={cookie}
                onChange={(event) => {
                  setCookie(event.target.value)
                  if (state === 'failed') showStatus('idle', '')
                }}
                className="font-mono text-sm"
              />
            )}
          </Field>
        </>
      )}
      {memos.length > 0 && state !== 'loading' && (
        <MemoChoice
          memos={memos}
          selected={selected}
          onSelect={setSelected}
          notebookId={notebookId}
          onNotebookChange={setNotebookId}
          newLabel={t('miCloud.autoCreateNotebook')}
          disabled={isImporting}
          actions={
            <>
              <IconButton label={t('miCloud.refresh')} disabled={isImporting} onClick={refresh}>
                <RefreshCw />
              </IconButton>
              <IconButton label={t('miCloud.disconnect')} disabled={isImporting} onClick={disconnect}>
                <Unplug />
              </IconButton>
            </>
          }
        />
      )}
      {job && (
        <JobCard
          job={job}
          onCancel={() => void cancel(job.id)}
          onRetry={() => void followJob(retryFailedMiCloudImport(job.id, loadMiCloudCookie()))}
        />
      )}
      {status}
      {needsCookie ? (
        <Button
          busy={state === 'verifying'}
          disabled={state === 'verifying' || !cookie.trim()}
          onClick={() => void connect()}
          className="self-start"
        >
          {t(state === 'verifying' ? 'miCloud.verifying' : 'miCloud.connect')}
        </Button>
      ) : (
        memos.length > 0 &&
        state !== 'loading' && (
          <Button busy={isImporting} disabled={isImporting || selected.size === 0} onClick={run} className="self-start">
            {t(isImporting ? 'miCloud.importing' : 'miCloud.importButton', { count: selected.size })}
          </Button>
        )
      )}
    </ImportPanel>
  )
}

function JobCard({ job, onCancel, onRetry }: { job: MiCloudImportJob; onCancel(): void; onRetry(): void }) {
  const { t } = useTranslation()
  const { status, processed, total, succeeded, failed, currentExternalId, errors } = job
  const percent = total > 0 ? Math.min(100, Math.round((processed / total) * 100)) : 0
  const isFinished = isMiCloudJobFinished(job)
  return (
    <section className="flex flex-col gap-2 rounded-card border border-line px-3.5 py-3">
      <p className="flex gap-3 font-medium">
        <span className="min-w-0 flex-1">
          {t(status === 'cancelling' ? 'miCloudImport.cancelling' : 'miCloudImport.background')}
        </span>
        <span className="text-sm text-tertiary tabular-nums">
          {processed} / {total} · {percent}%
        </span>
      </p>
      <ProgressBar label={t('miCloudImport.background')} value={percent} />
      <div className="flex flex-wrap items-center gap-3 text-secondary text-sm">
        <span className="min-w-0 flex-1 truncate">
          {t('miCloudImport.succeeded')} {succeeded} · {t('miCloudImport.failed')} {failed}
          {currentExternalId && ` · ${t('miCloudImport.current')} ${currentExternalId}`}
        </span>
        {!isFinished && (
          <Button size="sm" variant="outline" disabled={status === 'cancelling'} onClick={onCancel}>
            {t(status === 'cancelling' ? 'miCloudImport.cancelling' : 'miCloudImport.cancel')}
          </Button>
        )}
        {isFinished && failed > 0 && (
          <Button size="sm" variant="outline" onClick={onRetry}>
            {t('miCloudImport.retry')} ({failed})
          </Button>
        )}
      </div>
      <ImportReport lines={errors} />
    </section>
  )
}
