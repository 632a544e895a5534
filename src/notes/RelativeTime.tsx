import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import { useClock } from '@/lib/clock'
import { type Age, formatDay, formatRelative } from '@/lib/formatDate'

/** Formats a time as its age ("3 days ago"), or as a date when it is more than a week ago. */
export function formatRelativeTime(timestamp: string, translate: TFunction, now?: number): string {
  const formatAge = (age: Age, count?: number) => translate(`common.${age}`, { count })
  return formatRelative(timestamp, formatAge, 7, now) || formatDay(timestamp)
}

interface RelativeTimeProps {
  value: string
  format?: typeof formatRelativeTime
}

/** A relative time that updates itself while it is shown. */
export function RelativeTime(props: RelativeTimeProps) {
  const { t } = useTranslation()
  return <RelativeTimeText {...props} t={t} />
}

/** Like `RelativeTime`, for rows of long lists, which get `t` from the list. */
export function RelativeTimeText({ value, format = formatRelativeTime, t }: RelativeTimeProps & { t: TFunction }) {
  return <>{useClock(() => format(value, t))}</>
}
