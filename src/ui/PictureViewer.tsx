/*
 * Shows one picture of a list in a full-screen dialog, with optional zoom and rotation. Buttons,
 * arrow keys and gestures all change the same few states: the index, the view with scale and
 * offset, and the added rotations. `usePictureGestures` owns the view and calls back for steps and
 * taps, and the render turns view and rotation into one CSS transform. Closing has two stages:
 * `close` only sets the state, and the parent hears of it through `onClose` once Radix has removed
 * the content.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight, RotateCcw, RotateCcwSquare, RotateCwSquare, X, ZoomIn, ZoomOut } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { type ComponentProps, type KeyboardEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from './IconButton'
import { useLayer } from './layers'
import { initialView, stepGalleryIndex, type ZoomRules, zoomTo } from './pictureGestures'
import { useReturnFocus } from './returnFocus'
import { useIsPhone } from './useIsPhone'
import { usePictureGestures } from './usePictureGestures'
import './texts'

export { noteZoom, type ZoomRules } from './pictureGestures'

export interface Picture {
  /** A URL that the browser can load without a token. */
  src: string
  /**
   * Also the title of the dialog for screen readers.
   */
  alt?: string
  /** Rotation in clockwise degrees, a multiple of 90, and horizontal mirroring, as in the note. */
  rotation?: number
  flipX?: boolean
}

interface PictureViewerProps {
  pictures: readonly Picture[]
  /**
   * Where the viewer starts. Later changes of this prop have no effect, since the index is then
   * its own state.
   */
  index?: number
  /** Without it, the image can't be zoomed or rotated. */
  zoom?: ZoomRules
  /**
   * A tap on the picture then toggles the controls instead of closing the viewer.
   */
  isGallery?: boolean
  /** Called after the closing animation. Unmount the viewer then. */
  onClose(): void
}

/** Maximum size of the image. */
const [width, height] = ['90vw', 'calc(100dvh - 8rem)']

/** Clicks beside the image close the viewer, clicks on it toggle the controls. Outside of galleries, any tap closes. */
export function PictureViewer({ pictures, index: first = 0, zoom, isGallery = false, onClose }: PictureViewerProps) {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  const [isOpen, setOpen] = useState(true)
  const [index, setIndex] = useState(first)
  const [areControlsShown, setControlsShown] = useState(true)
  // Rotations by index, since a note may contain an image several times.
  const [addedRotations, setAddedRotations] = useState<Readonly<Record<number, number>>>({})
  // The last URL that failed to load. Comparing it with the current `src` makes the message
  // disappear on a step to another URL, without a reset.
  const [failedSrc, setFailedSrc] = useState<string | null>(null)
  const stage = useRef<HTMLDivElement>(null)
  const returnFocus = useReturnFocus(isOpen)
  // Starts the closing animation. Calling `onClose` here would let the parent unmount the viewer
  // before the animation has run.
  const close = () => setOpen(false)
  useLayer(isOpen, close)

  const onStep = (direction: 1 | -1) => {
    const next = stepGalleryIndex(index, direction, pictures.length)
    // No step at the ends: the view and the hidden controls must then stay as they are.
    if (next < 0 || next === index) return
    setIndex(next)
    // `setView` is declared further down. That works because `onStep` runs only after the render,
    // from an event.
    setView(initialView)
    setControlsShown(true)
  }

  // `view.x` and `view.y` are screen pixels. The transform scales first, which also enlarges the
  // translation, so the offset is divided by the scale there: at scale 2, an offset of 100 becomes
  // a translation of 50 that shows as 100.
  const { view, setView, isMoving, handlers } = usePictureGestures(stage, {
    zoom,
    onStep,
    onTap: ({ isTouch, isOnPicture }) => {
      // A tap beside the picture closes in every case, a touch on it only outside of galleries. A
      // mouse click on the picture toggles the controls in both.
      if ((isTouch && !isGallery) || !isOnPicture) close()
      else setControlsShown(!areControlsShown)
    },
  })

  const stepByKey = (event: KeyboardEvent) => {
    // Other keys give undefined and pass through unchanged. Neither direction is 0, so the check
    // for a falsy value below is enough.
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key] as 1 | -1 | undefined
    if (!direction) return
    event.preventDefault()
    onStep(direction)
  }

  // Undefined for an empty list or an index out of range. The dialog then opens without an image
  // and with the general title.
  const picture = pictures[index]
  // Only what the user added. The bar shows this value, so a picture that is already rotated in
  // the note starts at 0°.
  const addedRotation = addedRotations[index] ?? 0
  // Keeps the value from 0 to 359: turning left from 0 gives (-90 + 360) % 360 = 270, turning
  // right from 270 gives 0. The added 360 matters because `%` keeps the minus sign in JavaScript.
  const setAddedRotation = (degrees: number) => setAddedRotations({ ...addedRotations, [index]: (degrees + 360) % 360 })
  // The rotation from the note plus the added one: 90 and 270 give 0, so the transform then
  // contains no rotation.
  const rotation = ((picture?.rotation ?? 0) + addedRotation) % 360
  // CSS applies the maximum sizes before the transform. At 90° or 270° the width of the element
  // appears as its height, so the two limits are swapped below.
  const isSideways = rotation % 180 !== 0

  // Built once and placed by screen size: in the top bar on wide screens, in a bar of its own at
  // the bottom on phones. Without `zoom` it is undefined and renders nothing. Reset restores scale
  // and offset but not the rotation.
  const zoomButtons = zoom && (
    <>
      <Control label={t('pictureViewer.zoomIn')} onClick={() => setView(zoomTo(view, view.scale + 0.25, zoom))}>
        <ZoomIn />
      </Control>
      <Control label={t('pictureViewer.zoomOut')} onClick={() => setView(zoomTo(view, view.scale - 0.25, zoom))}>
        <ZoomOut />
      </Control>
      <Control label={t('common.reset')} onClick={() => setView(initialView)}>
        <RotateCcw />
      </Control>
      <span className="min-w-12 text-center tabular-nums">{Math.round(view.scale * 100)}%</span>
    </>
  )
  // The controls are siblings of the stage and not its children, so a click on a button doesn't
  // bubble to the gesture handlers and count as a tap. While hidden they are also `inert`, since
  // opacity alone would leave them clickable and focusable.
  return (
    <Radix.Root open={isOpen} onOpenChange={(open) => open || close()}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-dialog animate-fade-in bg-black/80 backdrop-blur-sm data-[state=closed]:animate-fade-out" />
        <Radix.Content
          aria-describedby={undefined}
          aria-modal="true"
          onKeyDown={stepByKey}
          onOpenAutoFocus={(event) => {
            // Radix would focus the first button. The stage takes the focus instead, and since it
            // lies inside the content, the arrow keys work at once.
            event.preventDefault()
            stage.current?.focus()
          }}
          onCloseAutoFocus={(event) => {
            // The focus goes back before `onClose`, after which the parent may remove the viewer.
            returnFocus(event)
            // If the parent unmounts the viewer while it is still open, it isn't told about a
            // close that it caused itself.
            if (!isOpen) onClose()
          }}
          className="fixed inset-0 z-dialog animate-fade-in select-none overflow-hidden text-base text-white outline-none data-[state=closed]:animate-fade-out"
        >
          <Radix.Title className="sr-only">{picture?.alt || t('pictureViewer.title')}</Radix.Title>
          <div
            ref={stage}
            tabIndex={-1}
            {...handlers}
            className="grid size-full touch-none grid-cols-[100%] grid-rows-[100%] place-items-center outline-none"
          >
            {picture && failedSrc === picture.src && <p>{t('pictureViewer.failed')}</p>}
            {picture && failedSrc !== picture.src && (
              <img
                key={`${index}:${picture.src}`}
                src={picture.src}
                alt={picture.alt || 'preview'}
                draggable={false}
                onError={() => setFailedSrc(picture.src)}
                style={{
                  maxWidth: isSideways ? height : width,
                  maxHeight: isSideways ? width : height,
                  transform: [
                    `scale(${view.scale}) translate(${view.x / view.scale}px, ${view.y / view.scale}px)`,
                    rotation ? `rotate(${rotation}deg)` : '',
                    picture.flipX ? 'scaleX(-1)' : '',
                  ]
                    .filter(Boolean)
                    .join(' '),
                }}
                className={clsx('bg-white', isMoving ? 'cursor-grabbing' : 'cursor-grab transition-transform')}
              />
            )}
          </div>

          <div
            inert={!areControlsShown}
            className={clsx('transition-opacity duration-160', !areControlsShown && 'opacity-0')}
          >
            {pictures.length > 1 && (
              <>
                <p
                  aria-live="polite"
                  className="absolute top-[calc(12px+var(--safe-area-top,0px))] left-3 rounded-full bg-black/60 px-3 py-1.5 tabular-nums"
                >
                  {index + 1} / {pictures.length}
                </p>
                <Control
                  label={t('pictureViewer.previous')}
                  disabled={index === 0}
                  onClick={() => onStep(-1)}
                  className="absolute! top-1/2 left-3 -translate-y-1/2 rounded-full! bg-black/60!"
                >
                  <ChevronLeft />
                </Control>
                <Control
                  label={t('pictureViewer.next')}
                  disabled={index === pictures.length - 1}
                  onClick={() => onStep(1)}
                  className="absolute! top-1/2 right-3 -translate-y-1/2 rounded-full! bg-black/60!"
                >
                  <ChevronRight />
                </Control>
              </>
            )}
            <Bar className="top-[calc(12px+var(--safe-area-top,0px))] right-3">
              {!isPhone && zoomButtons}
              <Control label={t('common.close')} onClick={close}>
                <X />
              </Control>
            </Bar>
            {zoom && (
              <div className="pointer-events-none absolute inset-x-0 bottom-[calc(16px+var(--safe-area-bottom,0px))] flex flex-col items-center gap-2">
                <Bar className="relative!">
                  <Control label={t('pictureViewer.rotateLeft')} onClick={() => setAddedRotation(addedRotation - 90)}>
                    <RotateCcwSquare />
                  </Control>
                  <span className="min-w-10 text-center tabular-nums">{addedRotation}°</span>
                  <Control label={t('pictureViewer.rotateRight')} onClick={() => setAddedRotation(addedRotation + 90)}>
                    <RotateCwSquare />
                  </Control>
                  {/* Beside the bar, whose buttons stay below the pointer. */}
                  {addedRotation !== 0 && (
                    <button
                      type="button"
                      onClick={() => setAddedRotation(0)}
                      className="absolute left-full ml-2 h-8 whitespace-nowrap rounded-full bg-black/60 px-3 hover:bg-white/15 max-md:h-11"
                    >
                      {t('pictureViewer.upright')}
                    </button>
                  )}
                </Bar>
                {isPhone && <Bar className="static!">{zoomButtons}</Bar>}
              </div>
            )}
          </div>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

/**
 * A rounded group of controls, placed absolutely unless `className` overrides it with an important
 * class. It accepts the pointer itself, because the container at the bottom lets clicks through to
 * the stage between and beside the bars.
 */
function Bar({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      {...rest}
      className={clsx('pointer-events-auto absolute flex items-center rounded-full bg-black/60 p-1', className)}
    />
  )
}

/**
 * An icon button in the viewer's colours, larger on narrow screens for fingers. The important
 * classes are needed to win over the button's own style.
 */
function Control({ className, ...rest }: ComponentProps<typeof IconButton>) {
  return (
    <IconButton
      size="md"
      {...rest}
      className={clsx('rounded-full! text-white! hover:bg-white/15 max-md:size-11!', className)}
    />
  )
}
