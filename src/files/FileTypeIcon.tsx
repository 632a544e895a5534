/*
 * Finds the icon for a MIME type by testing an ordered list of patterns against its lowercase
 * form.
 */
import { File, FileArchive, FileCode, FileText, Film, Image, type LucideIcon, Music, Sheet } from 'lucide-react'

/**
 * The first match wins, so specific patterns must stay above general ones: `text/csv` gets the
 * sheet icon only because it is tested before `^text\/`.
 */
const iconsByType: readonly (readonly [RegExp, LucideIcon])[] = [
  [/^image\//, Image],
  [/^video\//, Film],
  [/^audio\//, Music],
  [/zip|tar|compressed|rar|7z/, FileArchive],
  [/excel|spreadsheet|^text\/(?:csv|tab-separated-values)$/, Sheet],
  [
    /^application\/(?:json|xml|javascript|x-sh|x-yaml)$|^text\/(?:javascript|x-python|typescript|html|css|xml)$/,
    FileCode,
  ],
  [/^text\/|pdf|word|document/, FileText],
]

export function FileTypeIcon({ mimeType = '', className }: { mimeType?: string; className?: string }) {
  const type = mimeType.toLowerCase()
  const Icon = iconsByType.find(([pattern]) => pattern.test(type))?.[1] ?? File
  return <Icon aria-hidden className={className} />
}
