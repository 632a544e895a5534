/*
 * Sums up the state of offline syncing in one line and lets the user start a sync or download
 * diagnostics. The summary comes from a subscription and changes by itself, while the message only
 * tells how the last sync started here ended. An error in the summary takes the place of that
 * message.
 */
import { Download, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getBaseUrl } from '@/api/serverAddress'
import { formatDayAndTime } from '@/lib/formatDate'
import { getSyncSummary, type SyncSummary, subscribeSyncSummary, syncNow } from '@/offline'
import { Button } from '@/ui/Button'
import { ToolLine } from './parts'
import { downloadSyncDiagnostics } from './syncDiagnostics'
import './texts'

/** Shows the unsent changes on this device, the time of the last sync, and the server. */
export function LocalFirstSyncCard() {
  const { t } = useTranslation()
  // The function itself is passed, so React calls it just once, for the first render.
  const [summary, setSummary] = useState<SyncSummary>(getSyncSummary)
  const [isSyncing, setSyncing] = useState(false)
  const [message, setMessage] = useState('')
  // What subscribing returns serves as the effect's cleanup, which ends the subscription on
  // unmounting.
  useEffect(() => subscribeSyncSummary(setSummary), [])

  const sync = async () => {
    setSyncing(true)
    setMessage('')
    const { ok, error } = await syncNow({ isWished: true })
    setSyncing(false)
    // The result is a value with ok and error, so a failed sync is reported here without a catch.
    setMessage(ok ? t('localFirst.done') : t('localFirst.failed', { reason: error ?? 'unknown' }))
  }

  // Version conflicts are taken out of the pending changes: 5 pending with 2 conflicts gives 3.
  // The lower limit of 0 covers a summary with more conflicts than pending changes.
  const unsentCount = Math.max(0, summary.pending - summary.versionConflicts)
  const lastSync = summary.lastSyncAt ? formatDayAndTime(summary.lastSyncAt) : t('localFirst.never')
  // Only an /api at the very end is cut off. If nothing remains, the filter below drops the entry
  // together with its separator.
  const server = getBaseUrl().replace(/\/api$/, '')
  const facts = [
    `${t('localFirst.waiting')} ${unsentCount}${t('localFirst.text')}`,
    `${t('localFirst.last')} ${lastSync}`,
    server,
  ]
  return (
    <>
      <ToolLine icon={<RefreshCw />} title={t('localFirst.title')} text={facts.filter(Boolean).join(' · ')}>
        <Button size="sm" variant="ghost" icon={<Download />} onClick={downloadSyncDiagnostics}>
          {t('localFirst.diagnostics')}
        </Button>
        <Button size="sm" variant="outline" busy={isSyncing} onClick={sync}>
          {t('localFirst.now')}
        </Button>
      </ToolLine>
      {(summary.lastError || message) && (
        <p
          role="status"
          className={summary.lastError ? 'py-1.5 text-sm text-warning' : 'py-1.5 text-accent-strong text-sm'}
        >
          {summary.lastError ? t('localFirst.lastError', { lastError: summary.lastError }) : message}
        </p>
      )}
    </>
  )
}
