/*
 * Renders a video node of the editor: an uploaded file in VideoFile, anything else as an embedded
 * page in VideoFrame. The hook useHeavyNodeRendering decides when this content is mounted; until
 * then, a placeholder with a load button takes its place. For files, the aspect ratio travels
 * upwards: VideoFile reports it, VideoNodeView keeps it as state, and videoFrameLayout derives the
 * sizes of wrapper and player from it.
 */
import clsx from 'clsx'
import { type CSSProperties, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useHeavyNodeRendering } from '@/content/runtime/useHeavyNodeRendering'
import { isFrameableAddress } from '@/content/schema/isFrameableAddress'
import { type VideoAttributes, videoFrameAllow, videoFrameSandbox } from '@/content/schema/video'
import type { NodeViewProps } from '../componentNodeView'
import { VideoFile } from './VideoFile'
import '@/editor/texts'

export function VideoNodeView(view: NodeViewProps) {
  const attributes = view.node.attrs as VideoAttributes
  const isFile = attributes.kind === 'file'
  // Undefined until a file's metadata has loaded. It is kept outside VideoFile, so it outlives the
  // remount caused by a new src: the old ratio applies until the new video reports its own.
  const [aspect, setAspect] = useState<number>()
  const rendering = useHeavyNodeRendering({
    forceMount: view.selected,
    rootMargin: '1200px 0px',
    manualInLightweight: true,
  })
  const isMounted = rendering.shouldRenderHeavyContent
  const layout = videoFrameLayout(aspect)
  return (
    <div
      ref={rendering.observeRef}
      data-video-platform={attributes.platform || 'unknown'}
      data-selected={view.selected}
      data-heavy-node-state={isMounted ? 'mounted' : 'deferred'}
      style={{
        ...(isFile && layout.wrapper),
        ...(rendering.lazyEnabled && { contentVisibility: 'auto', containIntrinsicSize: 'auto 360px' }),
      }}
      className={clsx('video-node-wrapper', isFile ? 'video-node-file' : 'video-node-frame')}
    >
      {!isMounted && (
        <VideoPlaceholder
          attributes={attributes}
          requiresInteraction={rendering.requiresInteraction}
          onLoad={rendering.requestRender}
        />
      )}
      {isMounted && isFile && (
        // The key resets the player when the video is replaced; otherwise the old poster would remain.
        <VideoFile key={attributes.src} view={view} style={layout.video} onAspect={setAspect} />
      )}
      {isMounted && !isFile && <VideoFrame attributes={attributes} selected={view.selected} />}
    </div>
  )
}

/** Size of the player. `aspect`: natural width divided by height. */
function videoFrameLayout(aspect?: number): { wrapper: CSSProperties; video: CSSProperties } {
  // Zero, negative, infinite and NaN values count as unknown, since CSS couldn't size the player
  // with them.
  const ratio = aspect && Number.isFinite(aspect) && aspect > 0 ? aspect : undefined
  const isPortrait = ratio !== undefined && ratio < 1
  // For example, 1920 by 1080 has the ratio 1.78 and gets up to 640 px, while 1080 by 1920 has
  // 0.56 and gets up to 320 px, so it is at most about 569 px high. A square video counts as
  // landscape. An unknown ratio gives 480 px, at 16:9 thus a height of 270 px.
  const width = ratio === undefined ? 480 : isPortrait ? 320 : 640
  const wrapper: CSSProperties = {
    maxWidth: `min(${width}px, 100%)`,
    // Firefox gives videos no size of their own before they have loaded, or if they can't.
    ...(ratio === undefined && { width: '100%' }),
  }
  // A portrait video is limited by the window, not by its parent: in a window 360 px wide, it gets
  // min(320, 360 - 48) = 312 px.
  const video: CSSProperties = {
    width: `min(${width}px, ${isPortrait ? 'calc(100vw - 48px)' : '100%'})`,
    aspectRatio: ratio === undefined ? '16 / 9' : String(ratio),
  }
  return { wrapper, video }
}

function VideoFrame({ attributes, selected }: { attributes: VideoAttributes; selected: boolean }) {
  const { t } = useTranslation()
  const { src, platform } = attributes
  if (!isFrameableAddress(src)) {
    // Only http and https addresses become links. Anything else stays plain text, so a click can't
    // open another scheme.
    const isLink = /^https?:\/\//i.test(src.trim())
    return (
      <p className="video-node-address">
        {isLink ? (
          <a href={src} target="_blank" rel="noopener noreferrer nofollow">
            {src}
          </a>
        ) : (
          src
        )}
      </p>
    )
  }
  return (
    <>
      <iframe
        src={src}
        title={platform || src}
        loading="lazy"
        allow={videoFrameAllow}
        allowFullScreen
        referrerPolicy="no-referrer"
        sandbox={videoFrameSandbox}
      />
      {/* The first click selects the node; the next one reaches the player. */}
      {!selected && <span title={t('video.clickToPlay')} className="video-node-cover" />}
      {platform && platform !== 'unknown' && <span className="video-node-badge">{platform}</span>}
    </>
  )
}

interface VideoPlaceholderProps {
  attributes: VideoAttributes
  requiresInteraction: boolean
  onLoad(): void
}

/**
 * The button cancels mousedown, so pressing it doesn't move the focus; the click still follows and
 * calls onLoad.
 */
function VideoPlaceholder({ attributes, requiresInteraction, onLoad }: VideoPlaceholderProps) {
  const { t } = useTranslation()
  // A missing platform and the value 'unknown' are treated alike. The result is used only in the
  // label of embedded videos.
  const platform = attributes.platform && attributes.platform !== 'unknown' ? attributes.platform : t('video.webPage')
  const label = attributes.kind === 'file' ? t('video.label') : t('video.embedded', { platform })
  return (
    <div data-video-placeholder contentEditable={false}>
      <strong>{t('video.notLoaded', { label })}</strong>
      <span>{t(requiresInteraction ? 'video.loadManual' : 'video.loadNear')}</span>
      <button type="button" onMouseDown={(event) => event.preventDefault()} onClick={onLoad}>
        {t('video.loadNow')}
      </button>
    </div>
  )
}
