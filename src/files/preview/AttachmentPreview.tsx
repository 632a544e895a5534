/*
 * Chooses how to show an attachment from its MIME type and filename. The text, PDF and Word
 * viewers are separate modules loaded through `lazyComponent`, while images, audio and video use
 * the browser's own elements. Types that need download permission are checked before a viewer is
 * chosen. If an image or a media file raises an error, a flag is passed to `useIsMissing`, whose
 * answer decides whether the notice for a missing file is shown.
 */
import clsx from 'clsx'
import { Film, Music } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import { t as translate } from '@/i18n'
import { detectAttachmentKind, isPlayableMedia } from '@/lib/fileKinds'
import { loadOfflineSyncSettings } from '@/offline/workspaceSync/controls'
import { lazyComponent } from '@/ui/lazyComponent'
import { FileTypeIcon } from '../FileTypeIcon'
import { withInlineParam } from '../links'
import { MissingFile, PreviewNotice, type PreviewProps, PreviewWaiting, useIsMissing } from './PreviewNotice'
import '../texts'

const AttachmentTextPreview = lazyComponent(async () => (await import('./AttachmentTextPreview')).AttachmentTextPreview)
/**
 * The waiting notice is created outside `AttachmentPreview`, so it uses the plain `translate`
 * function instead of the hook. The text is looked up when the notice is rendered, not when this
 * module loads.
 */
const DocxAttachmentPreview = lazyComponent(
  async () => (await import('../word/DocxAttachmentPreview')).DocxAttachmentPreview,
  { Waiting: () => <PreviewWaiting>{translate('files.loadingDocx')}</PreviewWaiting> },
)

const AttachmentPdfPreview = lazyComponent(async () => (await import('./AttachmentPdfPreview')).AttachmentPdfPreview)

/** Preloads the viewers if all files are kept on this device, so that they can be opened offline. */
export async function preloadOfflineViewers(): Promise<void> {
  if (loadOfflineSyncSettings().attachmentMode !== 'all') return
  // The PDF viewer imports its renderer only when it opens a file, so loading the viewer alone
  // would not fetch the renderer or its worker.
  const { loadPdfWorker } = await import('./pdfRenderer')
  const viewers = [AttachmentPdfPreview, AttachmentTextPreview, DocxAttachmentPreview]
  // All of them load in parallel, and one failure rejects the returned promise.
  await Promise.all([loadPdfWorker(), ...viewers.map((viewer) => viewer.load())])
}

interface AttachmentPreviewProps extends PreviewProps {
  imgMaxHeightClass?: string
}

/**
 * The height class for images is split off, so the other viewers don't receive it.
 */
export function AttachmentPreview({ imgMaxHeightClass = 'max-h-[360px]', ...file }: AttachmentPreviewProps) {
  const { t } = useTranslation()
  const { url, filename, mimeType } = file
  const kind = detectAttachmentKind(mimeType, filename)
  // Previews of these types contain the whole file, so they need permission to download it.
  if ((kind === 'pdf' || kind === 'docx' || kind === 'text') && !isDownloadAllowed(url)) {
    return (
      <PreviewNotice icon={<FileTypeIcon mimeType={mimeType} />} title={t('files.noDownload')}>
        {t('files.noDownloadHint')}
      </PreviewNotice>
    )
  }
  switch (kind) {
    case 'image':
      // The key remounts the viewer for another URL, so a failure of the previous image is not
      // carried over.
      return <AttachmentPicture key={url} {...file} className={imgMaxHeightClass} />
    case 'video':
    case 'audio':
      return <AttachmentMediaPreview {...file} kind={kind} />
    case 'pdf':
      // Here the key also resets the page number, which would otherwise stay at the page of the
      // previous document.
      return <AttachmentPdfPreview key={url} {...file} />
    case 'docx':
      return <DocxAttachmentPreview key={url} {...file} />
    case 'text':
    case 'svg':
      // SVG files share the text viewer, which displays them as an image. The key resets choices
      // such as line wrapping.
      return <AttachmentTextPreview key={url} {...file} />
    default:
      return <NoPreview mimeType={mimeType} />
  }
}

/**
 * The MIME type serves as the title, or a general text if there is none.
 */
function NoPreview({ mimeType }: Pick<PreviewProps, 'mimeType'>) {
  const { t } = useTranslation()
  return (
    <PreviewNotice icon={<FileTypeIcon mimeType={mimeType} />} title={mimeType || t('files.unknownType')}>
      {t('files.noPreview')}
    </PreviewNotice>
  )
}

/** Shows an image, or a notice if the browser can't display it. */
function AttachmentPicture({ url, filename, mimeType, className }: PreviewProps & { className: string }) {
  const [hasFailed, setFailed] = useState(false)
  const isMissing = useIsMissing(url, hasFailed)
  // A missing file also triggers the error event, so this is tested before the failure is put down
  // to the format.
  if (isMissing) return <MissingFile />
  if (hasFailed) return <NoPreview mimeType={mimeType} />
  return (
    <img
      src={url}
      alt={filename}
      onError={() => setFailed(true)}
      className={clsx('mx-auto max-w-full rounded-card object-contain', className)}
    />
  )
}

function AttachmentMediaPreview({ kind, ...file }: PreviewProps & { kind: 'video' | 'audio' }) {
  const { t } = useTranslation()
  const { url, filename, mimeType, heightClass } = file
  const [hasFailed, setFailed] = useState(false)
  const isMissing = useIsMissing(url, hasFailed)
  if (isMissing) return <MissingFile />
  // Tested before a player is created. A playback error later on leaves the player in place,
  // unless the file turns out to be missing.
  if (!isPlayableMedia(mimeType, filename, kind)) {
    return (
      <PreviewNotice icon={kind === 'video' ? <Film /> : <Music />} title={t('files.noMediaPreview')} file={file}>
        {(mimeType || t('files.unknownType')) + t('files.playLocally')}
      </PreviewNotice>
    )
  }
  const source = withInlineParam(url)
  if (kind === 'audio') {
    return (
      <div className="rounded-card bg-surface p-4">
        <p className="mb-2 truncate text-secondary">{filename}</p>
        {/* biome-ignore lint/a11y/useMediaCaption: uploaded files have no captions */}
        <audio controls preload="metadata" src={source} onError={() => setFailed(true)} className="w-full" />
      </div>
    )
  }
  // `heightClass` works as a switch here: if it is set, the box gets its own minimum height and
  // not the class passed in.
  return (
    <div className={clsx('grid place-items-center overflow-hidden rounded-card bg-black', heightClass && 'min-h-50')}>
      {/* biome-ignore lint/a11y/useMediaCaption: as above */}
      <video
        controls
        playsInline
        preload="metadata"
        src={source}
        onError={() => setFailed(true)}
        className="max-h-[80dvh] w-full"
      />
    </div>
  )
}
