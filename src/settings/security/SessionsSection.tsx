/*
 * Lists the login sessions of the account and lets the user end a single one or all others.
 * useSessions holds the list and its load function, while SessionRow only displays an entry and
 * reports the click. Both ways of ending sessions run through endAndReload, which sends the
 * request, reports a failure as a toast and fetches the list again, so no row is removed by local
 * guesswork.
 */
import clsx from 'clsx'
import { Monitor, MonitorSmartphone, RefreshCw, Smartphone } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AuthSession } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { formatDayAndTime } from '@/lib/formatDate'
import { useLoad } from '@/lib/useLoad'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Spinner } from '@/ui/Spinner'
import { LoadFailed } from './LoadFailed'
import { DangerButton, SecuritySection } from './SecuritySection'
import { sessionDeviceLabel } from './sessionDeviceLabel'
import './texts'

export function SessionsSection() {
  const { t } = useTranslation()
  const { sessions, isLoading, load } = useSessions()
  const [revokingId, setRevokingId] = useState<string | null>(null)
  // sessions may also be null or 'failed'; both give an empty array here, which hides the button
  // for ending the others.
  const otherSessions = Array.isArray(sessions) ? sessions.filter(({ current }) => !current) : []

  /** Always reloads the list, since a session may have ended meanwhile. */
  const endAndReload = async (request: Promise<unknown>) => {
    // Caught before load(), so the list is reloaded after a failed request, too. It also means
    // that a failed request doesn't reject endAndReload, so revoke() gets to clear its busy state
    // without a finally.
    await request.catch((error) => toast.error(messageOf(error, t('security.failed'))))
    await load()
  }

  const revoke = async (id: string) => {
    setRevokingId(id)
    await endAndReload(api.revokeSession(id))
    setRevokingId(null)
  }

  const revokeOthers = async () => {
    // The count comes from the list as last loaded and is used only in the question. The request
    // sends no ids.
    const title = t('securitySettings.sessions.revokeOthersConfirm', { count: otherSessions.length })
    if (await showConfirmDialog({ title, danger: true })) await endAndReload(api.revokeOtherSessions(true))
  }
  return (
    <SecuritySection
      icon={<MonitorSmartphone />}
      title={t('securitySettings.sessions.title')}
      description={t('securitySettings.sessions.description')}
    >
      {sessions === null && <Spinner className="mt-4 size-4 text-tertiary" />}
      {sessions === 'failed' && <LoadFailed onRetry={load} />}
      {Array.isArray(sessions) && (
        <>
          {sessions.length === 0 && <p className="py-4 text-tertiary">{t('securitySettings.sessions.empty')}</p>}
          <ul className="my-3">
            {sessions.map((session) => (
              <SessionRow
                key={session.id}
                session={session}
                busy={revokingId === session.id}
                onRevoke={() => void revoke(session.id)}
              />
            ))}
          </ul>
          <div className="flex flex-wrap justify-between gap-2">
            <Button variant="outline" icon={<RefreshCw />} busy={isLoading} onClick={load}>
              {t('securitySettings.sessions.refresh')}
            </Button>
            {otherSessions.length > 0 && (
              <DangerButton onClick={revokeOthers}>{t('securitySettings.sessions.revokeOthers')}</DangerButton>
            )}
          </div>
        </>
      )}
    </SecuritySection>
  )
}

/**
 * The current session is highlighted and has no button, so this list can't be used to end it one
 * by one.
 */
function SessionRow({ session, busy, onRevoke }: { session: AuthSession; busy: boolean; onRevoke(): void }) {
  const { t } = useTranslation()
  const { userAgent, ip, lastSeenAt, current } = session
  const label = sessionDeviceLabel(userAgent)
  // Tests the raw user agent, not the label. One containing "iPhone" gets the phone icon; without
  // any of the three words, even if empty, it gets the monitor.
  const DeviceIcon = /iPhone|iPad|Android/.test(userAgent) ? Smartphone : Monitor
  return (
    <li
      className={clsx(
        'flex min-h-13 items-center gap-3 py-2',
        current ? '-mx-3 rounded-card bg-accent-muted px-3' : 'border-line border-b',
      )}
    >
      <DeviceIcon aria-hidden className="size-[18px] shrink-0 text-tertiary" />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 font-medium">
          <span className="truncate">{label}</span>
          {current && <Badge tone="accent">{t('securitySettings.sessions.current')}</Badge>}
        </p>
        <p className="text-sm text-tertiary tabular-nums">
          {ip ? t('securitySettings.sessions.from', { ip }) : t('securitySettings.sessions.unknownIp')}
          {' · '}
          {t('securitySettings.sessions.lastSeen', { time: formatDayAndTime(lastSeenAt) })}
        </p>
      </div>
      {!current && (
        <DangerButton
          size="sm"
          busy={busy}
          aria-label={`${t('securitySettings.sessions.revokeButton')}: ${label}`}
          onClick={onRevoke}
        >
          {t('securitySettings.sessions.revokeButton')}
        </DangerButton>
      )}
    </li>
  )
}

function useSessions() {
  // null means no answer yet, 'failed' that the last load failed. An empty array is a real answer
  // and gets its own text.
  const [sessions, setSessions] = useState<readonly AuthSession[] | 'failed' | null>(null)
  const [isLoading, setLoading] = useState(true)
  const load = useLoad(async (isLatest) => {
    // Leaves the old list in place, so during a reload the refresh button is busy and the section
    // doesn't fall back to the spinner.
    setLoading(true)
    const answer = await api.listSessions().catch(() => null)
    // An outdated call must not touch isLoading either, since the newer one may still be running
    // and will reset it.
    if (!isLatest()) return
    // A rejected request has become null above and ends up as 'failed', which also replaces a list
    // shown before.
    setSessions(answer?.sessions ?? 'failed')
    setLoading(false)
  }, [])

  return { sessions, isLoading, load }
}
