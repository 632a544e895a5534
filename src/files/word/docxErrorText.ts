import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { ZipError } from '@/lib/readZipEntries'
import { type ExceededLimit, UnsafeDocxError } from './docxArchive'
import './texts'

export const describeLimit = ({ code, value, limit }: ExceededLimit) => t(`word.limits.${code}`, { value, limit })

/** Returns a message for the user that explains why a Word document can't be opened. */
export function getDocxErrorText(error: unknown): string {
  if (error instanceof UnsafeDocxError) return describeLimit(error.exceededLimit)
  if (error instanceof ZipError) return t('word.damaged')
  return messageOf(error)
}
