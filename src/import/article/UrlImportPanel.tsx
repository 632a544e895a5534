/*
 * Imports one web article from a link into a notebook and offers to open the new note. The form
 * calls run, which checks the link, sends it with the chosen notebook and stores the answer. The
 * status goes through showStatus, so phase and message change together, and the phase decides
 * which controls are disabled and whether the result is shown. The input stays locked while the
 * request runs.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { UrlImportAnswer } from '@/api/routes/transfer'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { Button } from '@/ui/Button'
import { TextField } from '@/ui/Field'
import { ImportPanel, ImportStatusLine, useEndNotification, useReloadNotes } from '../importPanelParts'
import { confirmBeforeUnload } from '../importRun'
import { NotebookChoice } from '../NotebookChoice'
import { articleHost, isArticleLink } from './articleLink'
import '../texts'

export function UrlImportPanel() {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const notifyEnd = useEndNotification()
  const [link, setLink] = useState('')
  const [notebookId, setNotebookId] = useState('')
  const [phase, setPhase] = useState<'idle' | 'importing' | 'done' | 'failed'>('idle')
  const [message, setMessage] = useState('')
  const [result, setResult] = useState<UrlImportAnswer | null>(null)
  const isImporting = phase === 'importing'
  // The trimmed text is used for the check, for the warning and for the request, so the three
  // can't disagree about surrounding spaces.
  const url = link.trim()
  const isSupported = isArticleLink(url)

  // Passes each new phase to the notification hook as well, so call this instead of setPhase
  // alone.
  const showStatus = (next: typeof phase, text: string) => {
    setPhase(next)
    setMessage(text)
    notifyEnd(next, text)
  }

  const run = async () => {
    if (!isSupported) {
      // Input of nothing but spaces trims to '' and asks for a link; other text that fails the
      // check is reported as unsupported.
      showStatus('failed', t(url ? 'urlImport.unsupportedUrl' : 'urlImport.urlRequired'))
      return
    }
    showStatus('importing', t('urlImport.importing'))
    try {
      // An empty notebookId means that no notebook is chosen and is sent as undefined.
      const answer = await confirmBeforeUnload(() => api.urlImport(url, notebookId || undefined))
      const { failed } = answer.images
      setResult(answer)
      // Failed images don't make the import fail. With failed = 2, the count is added in
      // full-width brackets after the success text; with 0, nothing is added.
      const failedImagesText = failed > 0 ? `（${t('urlImport.imagesFailed', { count: failed })}）` : ''
      showStatus('done', t('urlImport.importSuccess', { title: answer.title }) + failedImagesText)
      await reload()
    } catch (error) {
      showStatus('failed', messageOf(error, t('urlImport.importFailed')))
    }
  }

  const openNote = (noteId: string) => {
    // The settings are told to close before the note is opened, because this panel is shown inside
    // them.
    announce('sorna:close-settings')
    announce('sorna:open-note-link', { noteId, blockId: null, href: `note:${noteId}`, redirected: false })
  }
  return (
    <ImportPanel title={t('urlImport.title')} text={t('urlImport.description')}>
      <form
        onSubmit={(event) => {
          event.preventDefault()
          // Ignores a submit during an import, so that the same article isn't requested twice.
          if (!isImporting) void run()
        }}
        className="flex flex-col gap-4"
      >
        <div>
          <TextField
            label={t('urlImport.urlLabel')}
            type="url"
            value={link}
            placeholder={`https://${articleHost}/s/...`}
            disabled={isImporting}
            onChange={(next) => {
              setLink(next)
              // An edit after an import removes the old message and the link to the note. The
              // result stays in state but is shown only in the phase 'done'.
              if (phase !== 'idle') showStatus('idle', '')
            }}
          />
          {url && !isSupported && <p className="mt-1 text-sm text-warning">{t('urlImport.unsupportedUrl')}</p>}
        </div>
        <NotebookChoice
          value={notebookId}
          onChange={setNotebookId}
          newLabel={t('urlImport.autoCreateNotebook')}
          disabled={isImporting}
        />
        {message && (
          <ImportStatusLine text={message} busy={isImporting} done={phase === 'done'} failed={phase === 'failed'} />
        )}
        {phase === 'done' && result && (
          <p className="flex flex-wrap items-center gap-3 text-secondary text-sm">
            <span className="min-w-0 flex-1">
              {t('urlImport.imagesDownloaded', { count: result.images.downloaded ?? 0 })}
            </span>
            <button
              type="button"
              onClick={() => openNote(result.noteId)}
              className="rounded-button px-1 text-accent-strong hover:underline"
            >
              {t('urlImport.openNote')}
            </button>
          </p>
        )}
        <Button
          type="submit"
          busy={isImporting}
          disabled={isImporting || !isSupported}
          icon={phase === 'done' ? <Check /> : undefined}
          className="self-start"
        >
          {t(
            isImporting
              ? 'urlImport.importing'
              : phase === 'done'
                ? 'urlImport.importedAgain'
                : 'urlImport.importButton',
          )}
        </Button>
      </form>
    </ImportPanel>
  )
}
