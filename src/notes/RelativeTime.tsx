import type { TFunction } from 'i18next'
import { useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'
import { type Age, formatDay, formatRelative } from '@/lib/formatDate'
import { createListeners } from '@/lib/listeners'

const minute = 60_000
const listeners = createListeners()
let timer: ReturnType<typeof setTimeout> | undefined

/** How long ago it was, for a week; the date after that. */
export function formatRelativeTime(timestamp: string, translate: TFunction, now?: number): string {
  const words = (age: Age, count?: number) => translate(`common.${age}`, { count })
  return formatRelative(timestamp, words, 7, now) || formatDay(timestamp)
}

interface RelativeTimeProps {
  value: string
  format?: typeof formatRelativeTime
}

/** Stays right while it stands there. */
export function RelativeTime(props: RelativeTimeProps) {
  const { t } = useTranslation()
  return <RelativeTimeIn {...props} t={t} />
}

/** For lists, whose rows get their words from above. */
export function RelativeTimeIn({ value, format = formatRelativeTime, t }: RelativeTimeProps & { t: TFunction }) {
  return <>{useSyncExternalStore(subscribe, () => format(value, t))}</>
}

/** One clock for all of them. */
function subscribe(listener: () => void): () => void {
  const leave = listeners.add(listener)
  timer ??= setInterval(() => {
    listeners.tell()
  }, minute)
  return () => {
    leave()
    if (listeners.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}
