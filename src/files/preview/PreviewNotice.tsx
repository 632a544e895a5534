/*
 * Draws the centred panels that stand in for a preview: a message with an icon, a spinner while
 * something loads, and a notice for a lost file. A preview passes its failure flag to
 * `useIsMissing`, then shows `MissingFile` if that turns true, or its own `PreviewNotice` if not.
 * The download link needs both a `file` from the caller and the consent of `isDownloadAllowed`.
 */
import { Download, FileX } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { attachmentIdFromUrl, isDownloadAllowed } from '@/api/attachmentAccess'
import { mayReadFile } from '@/api/fetchFile'
import { Spinner } from '@/ui/Spinner'
import '../texts'

export interface PreviewProps {
  /** The URL to load: signed, or a copy on this device. */
  url: string
  filename: string
  mimeType?: string
  size?: number
  /** The minimum height for documents. Images use their own height. */
  heightClass?: string
}

interface PreviewNoticeProps {
  icon: ReactNode
  title: ReactNode
  /** Adds a download button for this file. */
  file?: PreviewProps
  children?: ReactNode
}

export function PreviewNotice({ icon, title, file, children }: PreviewNoticeProps) {
  const { t } = useTranslation()
  return (
    <div className="flex min-h-45 flex-col items-center justify-center gap-1 rounded-card bg-surface px-6 py-8 text-center">
      <span className="mb-2 text-faint [&_svg]:size-8 [&_svg]:stroke-[1.3]">{icon}</span>
      <p className="max-w-full break-words font-medium text-secondary">{title}</p>
      {children && <p className="text-sm text-tertiary">{children}</p>}
      {file && isDownloadAllowed(file.url) && (
        <a
          href={file.url}
          download={file.filename}
          className="mt-2 flex items-center gap-1.5 text-accent-strong hover:underline"
        >
          <Download className="size-3.5" />
          {t('files.downloadOriginal')}
        </a>
      )}
    </div>
  )
}

/** Whether the server has lost the file. Asks once its preview has failed. */
export function useIsMissing(url: string, hasFailed: boolean): boolean {
  // Holds the URL instead of a flag, so an answer about one file stops counting as soon as `url`
  // changes, without a reset.
  const [missingUrl, setMissingUrl] = useState<string | null>(null)
  useEffect(() => {
    // Nothing is asked before a failure, or for a URL that yields no id.
    const id = hasFailed && attachmentIdFromUrl(url)
    // Only an exact `false` marks the file as missing. Any other result leaves the caller's own
    // failure notice in place.
    if (id) void mayReadFile(id).then((isReadable) => isReadable === false && setMissingUrl(url))
  }, [url, hasFailed])
  return missingUrl === url
}

export function MissingFile() {
  const { t } = useTranslation()
  return <PreviewNotice icon={<FileX />} title={t('files.missing')} />
}

export function PreviewWaiting({ children }: { children: ReactNode }) {
  return (
    <div
      role="status"
      className="flex min-h-45 items-center justify-center gap-2 rounded-card bg-surface text-tertiary"
    >
      <Spinner />
      <span className="min-w-0 truncate">{children}</span>
    </div>
  )
}
