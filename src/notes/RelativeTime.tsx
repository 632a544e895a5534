import type { TFunction } from 'i18next'
import { useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import { parseServerDate } from '@/lib/serverTime'

const minute = 60_000
const dates = new Intl.DateTimeFormat()

/** How long ago it was, for a week; the date after that. */
export function formatRelativeTime(timestamp: string, translate: TFunction, now = Date.now()): string {
  const time = parseServerDate(timestamp)
  if (!time) return ''
  const minutes = Math.floor((now - time.getTime()) / minute)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (minutes < 1) return translate('common.justNow')
  if (hours < 1) return translate('common.minutesAgo', { count: minutes })
  if (days < 1) return translate('common.hoursAgo', { count: hours })
  if (days < 7) return translate('common.daysAgo', { count: days })
  return dates.format(time)
}

interface RelativeTimeProps {
  value: string
  format?: typeof formatRelativeTime
}

/** Stays right while it stands there. */
export function RelativeTime({ value, format = formatRelativeTime }: RelativeTimeProps) {
  const { t } = useTranslation()
  return <>{useSyncExternalStore(followMinutes, () => format(value, t))}</>
}

const listeners = new Set<() => void>()
let timer: number | undefined

/** One clock for all of them. */
function followMinutes(listener: () => void): () => void {
  listeners.add(listener)
  timer ??= window.setInterval(() => {
    for (const tell of [...listeners]) tell()
  }, minute)
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    window.clearInterval(timer)
    timer = undefined
  }
}
