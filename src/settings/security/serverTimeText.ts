import { currentLanguage } from '@/i18n'
import { parseServerDate } from '@/lib/serverTime'

/** In the time of this device. */
export function serverTimeText(value: string | null | undefined): string {
  return parseServerDate(value)?.toLocaleString(currentLanguage(), { dateStyle: 'medium', timeStyle: 'short' }) ?? '-'
}
