/*
 * Plays an uploaded video inside the note, with an overlay of its own for the play and full-screen
 * buttons, the duration and the error message. The video element holds the true state: its media
 * events run through updateState, which copies what the overlay needs into React state. The
 * buttons act on the element through the player ref, and the events that follow update the
 * overlay. On mobile, a long press, a context menu or the overlay's button opens
 * VideoActionsSheet; otherwise VideoToolbar is shown below the video.
 */
import { CircleAlert, Ellipsis, Maximize, Play } from 'lucide-react'
import { type CSSProperties, type MouseEvent, useContext, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isDownloadAllowed, resolveAttachmentUrl } from '@/api/attachmentAccess'
import type { VideoAttributes } from '@/content/schema/video'
import { copyTextToClipboard } from '@/platform/clipboard'
import { hideSoftKeyboard } from '@/platform/nativeApp'
import { useLongPress } from '@/ui/useLongPress'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { EditorContext } from '../../editorContext'
import { isEditorWritable } from '../../isEditorWritable'
import { mobileMediaQuery } from '../../media/mobileMediaLayout'
import { type NodeViewProps, selectNode } from '../componentNodeView'
import { captureVideoPoster, formatVideoDuration, playFullscreen, togglePlaying } from './player'
import { VideoActionsSheet } from './VideoActionsSheet'
import '@/editor/texts'

interface VideoFileProps {
  view: NodeViewProps
  style: CSSProperties
  /**
   * Receives width divided by height, such as 1.78 for 1920 by 1080, when the metadata has loaded.
   * Not called for a file without a picture, so the parent then keeps its default layout.
   */
  onAspect(aspect: number): void
}

/**
 * NaN is also what a video element reports as its duration before the metadata has loaded. The
 * overlay hides the duration as long as it isn't a positive, finite number.
 */
const initialState = { isPaused: true, isStarted: false, isBroken: false, duration: Number.NaN }

/** An uploaded video. Shows its duration and large buttons until playback starts, then the native controls. */
export function VideoFile({ view, style, onAspect }: VideoFileProps) {
  const { t } = useTranslation()
  const session = useContext(EditorContext)?.session ?? null
  const isMobile = useMediaQuery(mobileMediaQuery)
  const player = useRef<HTMLVideoElement>(null)
  const [state, setState] = useState(initialState)
  const [areActionsOpen, setActionsOpen] = useState(false)
  const { src, filename } = view.node.attrs as VideoAttributes
  const name = filename || t('video.label')

  // Handles all media events of the player. Apart from the aspect and isStarted, the values are
  // read from the element and not derived from the event, so the order of events such as
  // loadeddata and canplay doesn't matter.
  const updateState = ({ type }: { type: string }) => {
    const video = player.current
    if (!video) return
    // Files with sound only report 0 for both sizes, and 0 / 0 would pass NaN to the parent.
    if (type === 'loadedmetadata' && video.videoWidth && video.videoHeight) {
      onAspect(video.videoWidth / video.videoHeight)
    }
    // Called on every event because the first ones may arrive before a frame has been decoded. The
    // function returns early until there is data, then marks the element, so later calls do
    // nothing.
    captureVideoPoster(video)
    // Needs the previous state: a pause must keep isStarted, or the native controls would vanish
    // while the user is using them. For example, play sets it to true, pause leaves it true, and
    // ended or emptied sets it to false, which brings the large buttons back.
    setState(({ isStarted }) => ({
      isPaused: video.paused || video.ended,
      isStarted: type === 'play' || (isStarted && type !== 'ended' && type !== 'emptied'),
      isBroken: video.error !== null,
      duration: video.duration,
    }))
  }

  // Turns an action into an event handler. The ref is read when the event occurs, not while
  // rendering, when the element may not exist yet; without an element the handler does nothing.
  const withPlayer = (act: (video: HTMLVideoElement) => void) => () => player.current && act(player.current)
  const play = withPlayer((video) => {
    // Needs no catch here: togglePlaying handles a rejected play() itself and reports it in a
    // toast.
    void togglePlaying(video)
    video.focus() // the button disappears, and the player handles the keys
  })
  const openActions = () => {
    // In a read-only editor the sheet opens as well, only without selecting the node.
    if (isEditorWritable(view.editor)) selectNode(view)
    void hideSoftKeyboard()
    setActionsOpen(true)
  }

  const longPress = useLongPress(openActions)
  // Is false outside the mobile layout; spreading false adds no props, so the wrapper then has no
  // gesture handlers.
  const mobileGestures = isMobile && {
    ...longPress,
    onContextMenu: (event: MouseEvent) => {
      // Keeps the browser's own menu from appearing along with the sheet.
      event.preventDefault()
      openActions()
    },
  }
  return (
    <>
      <div {...mobileGestures}>
        {/* biome-ignore lint/a11y/useMediaCaption: uploaded recordings have no captions */}
        <video
          ref={player}
          src={resolveAttachmentUrl(src)}
          aria-label={name}
          controls={state.isStarted}
          playsInline
          preload="metadata"
          onLoadedMetadata={updateState}
          onLoadedData={updateState}
          onCanPlay={updateState}
          onPlay={updateState}
          onPause={updateState}
          onEnded={updateState}
          onError={updateState}
          onEmptied={updateState}
          onClick={() => {
            // From here on, the native controls handle the clicks.
            if (state.isStarted) return
            // Before playback, a click on the picture selects the node if the note can be edited;
            // playback then starts with the overlay's button. In a read-only note, the click plays
            // the video at once.
            if (isEditorWritable(view.editor)) selectNode(view)
            else play()
          }}
          onDoubleClick={state.isStarted ? undefined : withPlayer(playFullscreen)}
          style={style}
        >
          {t('video.unsupported')}
        </video>
        <div data-sorna-video-portal="overlay" contentEditable={false}>
          {state.isBroken ? (
            <div className="video-overlay-failed">
              <CircleAlert />
              <strong>{t('video.failed')}</strong>
              <span>{t('video.failedWhy')}</span>
              <button
                type="button"
                onClick={withPlayer((video) => {
                  // Removes the mark that captureVideoPoster has set to '1'. Otherwise the
                  // reloaded video would get no poster if an attempt was made before the failure.
                  video.dataset.sornaPosterAttempted = '0'
                  // Resets the element including its error. The events that follow, beginning with
                  // emptied, pass through updateState, which takes the error message away.
                  video.load()
                })}
              >
                {t('video.reload')}
              </button>
            </div>
          ) : (
            <>
              {state.isPaused && (
                <button type="button" aria-label={t('video.playVideo')} onClick={play} className="video-overlay-play">
                  <Play />
                </button>
              )}
              {!state.isStarted && (
                <>
                  {state.duration > 0 && Number.isFinite(state.duration) && (
                    <span className="video-overlay-duration">{formatVideoDuration(state.duration)}</span>
                  )}
                  <button
                    type="button"
                    aria-label={t('video.fullscreenVideo')}
                    onClick={withPlayer(playFullscreen)}
                    className="video-overlay-fullscreen"
                  >
                    <Maximize />
                  </button>
                </>
              )}
            </>
          )}
          {isMobile && (
            <button
              type="button"
              aria-label={t('video.actions')}
              onClick={openActions}
              className="video-overlay-actions"
            >
              <Ellipsis />
              {t('video.actionsShort')}
            </button>
          )}
        </div>
        {!isMobile && <VideoToolbar view={view} name={name} />}
      </div>
      {/* Rendered outside the video, which would otherwise receive its touch events. */}
      {areActionsOpen && player.current && (
        <VideoActionsSheet
          video={{ view, session, player: player.current }}
          name={name}
          onClose={() => setActionsOpen(false)}
        />
      )}
    </>
  )
}

function VideoToolbar({ view, name }: { view: NodeViewProps; name: string }) {
  const { t } = useTranslation()
  const { src, originalUrl } = view.node.attrs as VideoAttributes
  // The original address wins if the node has one, so copying, opening and downloading may concern
  // a different address than the one being played.
  const address = originalUrl || src
  // Opening and downloading use the resolved address, while copying takes the one stored in the
  // node. The download link adds its parameter with '&' if the address already has a query,
  // otherwise with '?'.
  const resolved = resolveAttachmentUrl(address)
  return (
    <div data-video-toolbar contentEditable={false}>
      {/* The player handles its own clicks, so the video is selected and dragged by its file name. */}
      <span title={name} className="video-toolbar-name">
        {name}
      </span>
      <button type="button" onClick={() => void copyTextToClipboard(address)}>
        {t('common.copy')}
      </button>
      <button type="button" onClick={() => window.open(resolved, '_blank', 'noopener,noreferrer')}>
        {t('common.open')}
      </button>
      {isDownloadAllowed(address) && (
        <a
          data-node-control
          href={`${resolved}${resolved.includes('?') ? '&' : '?'}download=1`}
          download={name}
          // Browsers open files of other sites instead of downloading them: not in this tab.
          target="_blank"
          rel="noopener noreferrer"
        >
          {t('video.download')}
        </a>
      )}
      {isEditorWritable(view.editor) && (
        <button
          type="button"
          onClick={() => {
            view.deleteNode()
            view.editor.view.focus() // so that the undo shortcut works
          }}
          className="text-danger"
        >
          {t('common.delete')}
        </button>
      )}
    </div>
  )
}
