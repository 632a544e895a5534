import { RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { getBaseUrl } from '@/api/serverAddress'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { formatDayAndTime } from '@/lib/formatDate'
import { getSyncSummary, type SyncSummary, subscribeSyncSummary, syncNow } from '@/offline'
import { Button } from '@/ui/Button'
import { ToolLine } from './parts'

const texts = {
  title: ['本地优先同步', 'Local-first sync'],
  waiting: ['待同步', 'Waiting'],
  last: ['上次同步', 'Last synced'],
  never: ['尚未同步', 'not yet'],
  now: ['立即同步', 'Sync now'],
  lastError: ['最近错误：', 'Last error: '],
  done: ['同步完成', 'Everything is synced'],
  failed: ['同步失败：', 'Syncing failed: '],
} as const

/** What still waits on this device, when it last spoke to the server, and to which one. */
export function LocalFirstSyncCard() {
  const { text, isChinese } = useInlineTexts(texts)
  const [summary, setSummary] = useState<SyncSummary>(getSyncSummary)
  const [syncing, setSyncing] = useState(false)
  const [message, setMessage] = useState('')
  useEffect(() => subscribeSyncSummary(setSummary), [])

  const sync = async () => {
    setSyncing(true)
    setMessage('')
    const { ok, error } = await syncNow({ isWished: true })
    setSyncing(false)
    setMessage(ok ? text('done') : text('failed') + (error ?? 'unknown'))
  }

  const waiting = Math.max(0, summary.pending - summary.versionConflicts)
  const at = summary.lastSyncAt ? formatDayAndTime(summary.lastSyncAt) : text('never')
  const server = getBaseUrl().replace(/\/api$/, '')
  const facts = [`${text('waiting')} ${waiting}${isChinese ? ' 条' : ''}`, `${text('last')} ${at}`, server]
  return (
    <>
      <ToolLine icon={<RefreshCw />} title={text('title')} text={facts.filter(Boolean).join(' · ')}>
        <Button size="sm" variant="outline" busy={syncing} onClick={sync}>
          {text('now')}
        </Button>
      </ToolLine>
      {(summary.lastError || message) && (
        <p
          role="status"
          className={summary.lastError ? 'py-1.5 text-sm text-warning' : 'py-1.5 text-accent-strong text-sm'}
        >
          {summary.lastError ? text('lastError') + summary.lastError : message}
        </p>
      )}
    </>
  )
}
