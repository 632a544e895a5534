/*
 * Draws the images and videos of a preview, after resolving their addresses with
 * `resolveMediaUrl`. An image reserves its space with a size remembered from earlier, replaces
 * that size once it has loaded, and turns into a short message if loading fails. A video starts
 * with a neutral width and takes its final shape when its metadata reveals the orientation.
 */
import { Copy, Download, ExternalLink, Film } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { resolveAttachmentUrl } from '@/api'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import { openImage } from '@/editor/media/openImage'
import { findPictureSize, picturePlaceholderSize, rememberPictureSize } from '@/editor/nodes/images/pictureSizes'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { RotatedImage } from './RotatedImage'
import '@/editor/texts'

type Orientation = 'unknown' | 'portrait' | 'landscape'

const figureWidths: Record<Orientation, string> = {
  unknown: 'min(480px, 100%)',
  portrait: 'min(320px, calc(100vw - 48px))',
  landscape: 'min(640px, 100%)',
}

/** The same value as in preview.css. */
const maxHeight = 520

/**
 * An address starting with `//` names another host, although it looks like a path, so it is left
 * unchanged.
 */
export const resolveMediaUrl = (src: string) => (src.startsWith('//') ? src : resolveAttachmentUrl(src))

interface PreviewImageProps {
  src: string
  alt: string
  title?: string
  width: number | undefined
  attributes: object
}

export function PreviewImage({ src, alt, title, width, attributes }: PreviewImageProps) {
  const { t } = useTranslation()
  // Both states hold an address instead of a boolean. When `src` changes, they no longer match the
  // new URL, so the next image starts afresh without a reset.
  const [failedUrl, setFailedUrl] = useState<string | null>(null)
  const [loadedUrl, setLoadedUrl] = useState<string | null>(null)
  const url = resolveMediaUrl(src)
  if (!url) return null
  // Sizes are looked up by `src` as written, the same key that `onLoad` uses to remember them.
  // After loading, the placeholder style is dropped and the real picture determines the size.
  const expectedSize = loadedUrl === url ? null : findPictureSize(src)
  if (failedUrl === url) {
    const name = alt || title
    return (
      <span className="image-failed">
        ⚠ {t('markdown.preview.imageLoadFailed')}
        {name && ` · ${name}`}
      </span>
    )
  }
  return (
    <RotatedImage
      src={url}
      alt={alt}
      title={title}
      width={width}
      attributes={attributes}
      loading="lazy"
      expectedSize={expectedSize}
      style={expectedSize ? picturePlaceholderSize(expectedSize, { width, maxHeight }) : undefined}
      onLoad={({ currentTarget }) => {
        rememberPictureSize(src, currentTarget)
        setLoadedUrl(url)
      }}
      onError={() => setFailedUrl(url)}
      onClick={({ currentTarget }) => currentTarget.closest('a') ?? openImage(currentTarget.currentSrc || url)}
    />
  )
}

export function VideoFigure({ src, name }: { src: string; name: string }) {
  const { t } = useTranslation()
  const [orientation, setOrientation] = useState<Orientation>('unknown')
  const url = resolveMediaUrl(src)
  const ratio: CSSProperties = { aspectRatio: orientation === 'portrait' ? '9 / 16' : '16 / 9' }
  const copy = async () => {
    if (await copyTextToClipboard(url)) toast.success(t('markdown.videoLinkCopied'))
    else toast.error(t('common.copyFailed'))
  }

  const download = () => {
    const link = document.createElement('a')
    // Attachments get a parameter that asks for a download, joined to an existing query: `?size=2`
    // becomes `?size=2&download=1`. The test uses the address as written, before it was resolved.
    link.href = src.startsWith('/api/attachments/') ? `${url}${url.includes('?') ? '&' : '?'}download=1` : url
    link.download = name
    // Browsers show files of other sites instead of saving them, so they open in a new tab.
    link.target = '_blank'
    link.rel = 'noopener noreferrer'
    link.click()
  }
  return (
    <figure data-src={url} style={{ width: figureWidths[orientation] }} className="video-figure">
      <figcaption>
        <Film className="size-4" />
        <span className="min-w-0 flex-1 truncate">{name || 'video'}</span>
        <IconButton label={t('markdown.copyLink')} onClick={copy}>
          <Copy />
        </IconButton>
        <IconButton label={t('common.open')} onClick={() => openInNewTab(url)}>
          <ExternalLink />
        </IconButton>
        {isDownloadAllowed(src) && (
          <IconButton label={t('tiptap.linkDownload')} onClick={download}>
            <Download />
          </IconButton>
        )}
      </figcaption>
      <video
        src={url}
        controls
        playsInline
        preload="metadata"
        onLoadedMetadata={({ currentTarget: { videoWidth, videoHeight } }) => {
          // Files without a picture, such as pure sound, report 0 for both sides and keep the
          // neutral shape. A square video counts as landscape.
          if (videoWidth && videoHeight) setOrientation(videoHeight > videoWidth ? 'portrait' : 'landscape')
        }}
        style={ratio}
      >
        <track kind="captions" />
      </video>
    </figure>
  )
}

/**
 * With `noopener`, the opened page gets no reference to this window, and the call returns null.
 */
const openInNewTab = (url: string) => window.open(url, '_blank', 'noopener,noreferrer')
