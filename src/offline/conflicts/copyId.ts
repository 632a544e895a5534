import { t } from '@/i18n'
import { toDateKey, toLocalTime } from '@/lib/dateKeys'
import { toVersion4Uuid } from '@/lib/randomUuid'

/** Derived from the text, so that a repeated attempt finds the existing copy instead of creating another. */
export function deriveConflictCopyId(text: string): string {
  let h1 = 2166136261
  let h2 = 2654435769
  for (let i = 0; i < text.length; i += 1) {
    const unit = text.charCodeAt(i)
    h1 = Math.imul(h1 ^ unit, 16777619)
    h2 = Math.imul(h2 ^ (unit + i), 2246822507)
  }
  const bytes = new Uint8Array(16)
  for (let k = 0; k < 16; k += 1) {
    h1 = Math.imul(h1 ^ (h1 >>> 13), 1540483477)
    h2 = Math.imul(h2 ^ (h2 >>> 15), 668265261)
    bytes[k] = (k % 2 === 0 ? h1 : h2) >>> (8 * (k % 4))
  }
  return toVersion4Uuid(bytes)
}

/** A copy of a conflict copy is named after the original note. */
export const withoutCopySuffix = (title: string): string =>
  title.replace(/(?:(?: \(conflict copy|（冲突副本) \d{4}-\d\d-\d\d \d\d:\d\d[)）])+$/, '')

export function conflictCopyTitle(title: string, date: Date): string {
  const time = `${toDateKey(date)} ${toLocalTime(date)}`
  return t('offline.conflict.copyTitle', { title: withoutCopySuffix(title) || t('offline.conflict.untitled'), time })
}
