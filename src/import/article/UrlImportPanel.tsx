import { Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { UrlImportAnswer } from '@/api/routes/transfer'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { Button } from '@/ui/Button'
import { TextField } from '@/ui/Field'
import { askBeforeLeaving } from '../importRun'
import { NotebookChoice } from '../NotebookChoice'
import { ImportPanel, ImportStatusLine, useEndNotification, useReloadNotes } from '../parts'
import { articleHost, isArticleLink } from './articleLink'
import '../texts'

export function UrlImportPanel() {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const tellEnd = useEndNotification()
  const [link, setLink] = useState('')
  const [notebookId, setNotebookId] = useState('')
  const [phase, setPhase] = useState<'idle' | 'importing' | 'done' | 'failed'>('idle')
  const [message, setMessage] = useState('')
  const [result, setResult] = useState<UrlImportAnswer | null>(null)
  const isImporting = phase === 'importing'
  const wanted = link.trim()
  const isAccepted = isArticleLink(wanted)

  const say = (next: typeof phase, text: string) => {
    setPhase(next)
    setMessage(text)
    tellEnd(next, text)
  }

  const run = async () => {
    if (!isAccepted) {
      say('failed', t(wanted ? 'urlImport.unsupportedUrl' : 'urlImport.urlRequired'))
      return
    }
    say('importing', t('urlImport.importing'))
    try {
      const answer = await askBeforeLeaving(() => api.urlImport(wanted, notebookId || undefined))
      const { failed } = answer.images
      setResult(answer)
      const lost = failed > 0 ? `（${t('urlImport.imagesFailed', { count: failed })}）` : ''
      say('done', t('urlImport.importSuccess', { title: answer.title }) + lost)
      await reload()
    } catch (error) {
      say('failed', messageOf(error, t('urlImport.importFailed')))
    }
  }

  const open = (noteId: string) => {
    announce('sorna:close-settings')
    announce('sorna:open-note-link', { noteId, blockId: null, href: `note:${noteId}`, redirected: false })
  }
  return (
    <ImportPanel title={t('urlImport.title')} text={t('urlImport.description')}>
      <form
        onSubmit={(event) => {
          event.preventDefault()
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
              if (phase !== 'idle') say('idle', '')
            }}
          />
          {wanted && !isAccepted && <p className="mt-1 text-sm text-warning">{t('urlImport.unsupportedUrl')}</p>}
        </div>
        <NotebookChoice
          value={notebookId}
          onChange={setNotebookId}
          automatic={t('urlImport.autoCreateNotebook')}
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
              onClick={() => open(result.noteId)}
              className="rounded-button px-1 text-accent-strong hover:underline"
            >
              {t('urlImport.openNote')}
            </button>
          </p>
        )}
        <Button
          type="submit"
          busy={isImporting}
          disabled={isImporting || !isAccepted}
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
