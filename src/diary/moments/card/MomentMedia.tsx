/*
 * Shows the media of a moment: a grid of pictures that opens a full-screen viewer, and a video
 * player. MomentImageGrid holds the index of the opened picture, where null means that the viewer
 * is closed. The viewer has no position of its own: keys, swipes and buttons go through its
 * moveBy, which reports the new index to the grid. The grid takes its images from
 * diaryThumbnailUrl, the viewer and the player from diaryMediaUrl.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight, VideoOff, X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { type TouchEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { findPictureSize, picturePlaceholderSize, rememberPictureSize } from '@/editor/nodes/images/pictureSizes'
import { useLayer } from '@/ui/layers'
import { detectHorizontalSwipe, type Point } from '@/ui/pictureGestures'
import { diaryMediaUrl, diaryThumbnailUrl } from '../media'
import '@/diary/texts'

export function MomentImageGrid({ ids }: { ids: readonly string[] }) {
  const { t } = useTranslation()
  const [index, setIndex] = useState<number | null>(null)
  if (ids.length === 0) return null
  // One picture gets one column, two to four get two, and five or more get three. Four pictures
  // thus form a square of 2 by 2.
  const columns = ids.length === 1 ? 'grid-cols-1' : ids.length < 5 ? 'grid-cols-2' : 'grid-cols-3'
  return (
    <>
      <div className={clsx('mt-2 grid w-fit max-w-md gap-1', columns)}>
        {ids.map((id, index) => (
          <button
            key={id}
            type="button"
            aria-label={`${t('diary.media.image')} ${index + 1}`}
            onClick={() => setIndex(index)}
            className="overflow-hidden rounded-card bg-hover"
          >
            {ids.length === 1 ? (
              <SinglePicture id={id} />
            ) : (
              <img src={diaryThumbnailUrl(id)} alt="" loading="lazy" className="aspect-square w-44 object-cover" />
            )}
          </button>
        ))}
      </div>
      {index !== null && (
        <MomentImageViewer ids={ids} index={index} onClose={() => setIndex(null)} onIndexChange={setIndex} />
      )}
    </>
  )
}

/** Reserves the last known or a typical height until the image is loaded, so that the moments below don't move. */
function SinglePicture({ id }: { id: string }) {
  // Also set after an error, so that no space stays reserved for a picture that doesn't come.
  const [isLoaded, setLoaded] = useState(false)
  // The fallback is about 4:3 at the largest height allowed below, 320.
  const expectedSize = findPictureSize(id) ?? { naturalWidth: 427, naturalHeight: 320 }
  return (
    <img
      src={diaryThumbnailUrl(id)}
      alt=""
      loading="lazy"
      onLoad={({ currentTarget }) => {
        // Stored by id, so that the next mount of this picture can reserve its real proportions.
        rememberPictureSize(id, currentTarget)
        setLoaded(true)
      }}
      onError={() => setLoaded(true)}
      style={isLoaded ? undefined : picturePlaceholderSize(expectedSize, { maxHeight: 320 })}
      className="max-h-80 object-contain"
    />
  )
}

interface MomentImageViewerProps {
  ids: readonly string[]
  index: number
  onClose(): void
  onIndexChange(index: number): void
}

function MomentImageViewer({ ids, index, onClose, onIndexChange }: MomentImageViewerProps) {
  const { t } = useTranslation()
  useLayer(true, onClose)
  const swipeStart = useRef<Point | null>(null)
  const moveBy = (step: number) => {
    // Keeps the index within the list, on which the image source below relies. A step past either
    // end does nothing.
    if (ids[index + step]) onIndexChange(index + step)
  }
  // Reads changedTouches, because touches no longer contains a finger that has been lifted. One
  // function thus fits both the start and the end.
  const getTouchPoint = ({ changedTouches }: TouchEvent): Point => ({
    x: changedTouches[0]?.clientX ?? 0,
    y: changedTouches[0]?.clientY ?? 0,
  })

  const buttonClass = 'absolute grid size-10 place-items-center rounded-full bg-black/50 text-white hover:bg-black/70'
  // The content covers the whole screen, so a click beside the picture lands on it and not outside
  // the dialog. Its handler closes the viewer only if the content itself was hit. Clicks on the
  // picture or a button bubble up with another target and are ignored there.
  return (
    <Radix.Root open onOpenChange={onClose}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-dialog animate-fade-in bg-black/85" />
        <Radix.Content
          aria-describedby={undefined}
          onClick={(event) => event.target === event.currentTarget && onClose()}
          onKeyDown={(event) => {
            if (event.key === 'ArrowLeft') moveBy(-1)
            if (event.key === 'ArrowRight') moveBy(1)
          }}
          onTouchStart={(event) => {
            // Two fingers zoom the page.
            swipeStart.current = event.touches.length === 1 ? getTouchPoint(event) : null
          }}
          onTouchEnd={(event) => {
            // The result is used as the step, so 0 sets the same index and changes nothing. After
            // a touch with two fingers there is no start point and this is skipped.
            if (swipeStart.current) moveBy(detectHorizontalSwipe(swipeStart.current, getTouchPoint(event)))
            swipeStart.current = null
          }}
          className="fixed inset-0 z-dialog grid place-items-center outline-none"
        >
          <Radix.Title className="sr-only">{t('diary.media.preview')}</Radix.Title>
          <img src={diaryMediaUrl(ids[index] as string)} alt="" className="max-h-[88vh] max-w-[92vw] object-contain" />
          <button
            type="button"
            aria-label={t('common.close')}
            onClick={onClose}
            className={clsx(buttonClass, 'top-4 right-4')}
          >
            <X />
          </button>
          {index > 0 && (
            <button
              type="button"
              aria-label={t('diary.previousPicture')}
              onClick={() => moveBy(-1)}
              className={clsx(buttonClass, 'left-4')}
            >
              <ChevronLeft />
            </button>
          )}
          {index < ids.length - 1 && (
            <button
              type="button"
              aria-label={t('diary.nextPicture')}
              onClick={() => moveBy(1)}
              className={clsx(buttonClass, 'right-4')}
            >
              <ChevronRight />
            </button>
          )}
          {ids.length > 1 && (
            <span className="absolute bottom-5 text-white tabular-nums">{`${index + 1} / ${ids.length}`}</span>
          )}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

/**
 * Replaces the player with a notice once the video fails to load. The failure is kept until the
 * component is mounted again.
 */
export function MomentVideo({ id }: { id: string }) {
  const { t } = useTranslation()
  const [hasFailed, setFailed] = useState(false)
  if (hasFailed) {
    return (
      <p className="mt-2 grid h-40 place-items-center rounded-card bg-hover text-tertiary">
        <span className="flex items-center gap-2">
          <VideoOff className="size-4" />
          {t('diary.media.videoLoadFailed')}
        </span>
      </p>
    )
  }
  // Preloading metadata asks the browser to fetch little more than duration and dimensions before
  // the video is played.
  return (
    // biome-ignore lint/a11y/useMediaCaption: a user's recording has no captions
    <video
      src={diaryMediaUrl(id)}
      controls
      playsInline
      preload="metadata"
      onError={() => setFailed(true)}
      className="mt-2 max-h-[420px] w-full rounded-card bg-black object-contain"
    />
  )
}
