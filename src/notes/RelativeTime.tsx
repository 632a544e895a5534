import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import { useClock } from '@/lib/clock'
import { type Age, formatDay, formatRelative } from '@/lib/formatDate'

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
  return <>{useClock(() => format(value, t))}</>
}
