/*
 * Provides the buttons and media tiles around the text of an unsent moment. `MomentControls`
 * derives from the current items what may still be added, and writes each choice of mood, time or
 * files to the `UnsentMoment`, whose new state comes back through props. The pickers and the menu
 * hold no more than their own open state and report through callbacks. `MediaTiles` is rendered
 * separately by the form and shows each item with its upload status.
 */
import clsx from 'clsx'
import { CalendarDays, Camera, Clapperboard, Ellipsis, ImagePlus, RotateCw, Smile, Video, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { toLocalDateTime } from '@/lib/dateKeys'
import { pickFile, pickFiles } from '@/platform/pickFile'
import { Button } from '@/ui/Button'
import { DateInput } from '@/ui/DateInput'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem } from '@/ui/Menu'
import { Popover } from '@/ui/Popover'
import { Spinner } from '@/ui/Spinner'
import { imageTypes, MAX_MOMENT_IMAGES, MAX_MOMENT_VIDEOS, videoTypes } from '../media'
import { datetimeLocalToIso } from '../momentTime'
import { findMood, MOMENT_MOODS } from '../moods'
import type { ComposerMediaItem, UnsentMoment, UnsentState } from '../unsentMoment'
import '@/diary/texts'

/**
 * `state` is what gets displayed, while `unsentMoment` receives the changes. `formKind` is passed
 * on with added files and selects the texts. In the editor, the image counter also appears when
 * there are only videos, and the time panel has no button for clearing.
 */
interface MomentControlsProps {
  unsentMoment: UnsentMoment
  state: UnsentState
  formKind: 'composer' | 'editor'
}

/** Controls for mood, time and media. Their layout depends on the width of their own row (`@container`). */
export function MomentControls({ unsentMoment, state, formKind }: MomentControlsProps) {
  const { t } = useTranslation()
  const { mood, time, items } = state
  const imageCount = items.filter(({ type }) => type === 'image').length
  // Whatever isn't an image counts as a video.
  const videoCount = items.length - imageCount
  // Images and videos exclude each other: a single video blocks all further images, and a single
  // image blocks videos. Within one kind, the maximum applies, so reaching `MAX_MOMENT_IMAGES`
  // blocks both kinds at once.
  const isImageBlocked = videoCount > 0 || imageCount >= MAX_MOMENT_IMAGES
  const isVideoBlocked = imageCount > 0 || videoCount >= MAX_MOMENT_VIDEOS
  const isEditor = formKind === 'editor'
  // Brings the results of both pickers into one form: a list stays as it is, a single file becomes
  // a list of one, and null becomes an empty list. `addFiles` is therefore also called when
  // nothing was picked, and has to accept an empty list.
  const addPicked = async (picked: Promise<File | null | readonly File[]>) => {
    const files = await picked
    unsentMoment.addFiles(Array.isArray(files) ? files : files ? [files] : [], formKind)
  }

  const limitKey = isEditor ? 'diary.media.maxImages' : 'diary.imageLimitReached'
  return (
    <>
      <MoodPicker mood={mood} onChange={(next) => unsentMoment.change({ mood: next })} />
      <TimePicker time={time} isEditor={isEditor} onChange={(next) => unsentMoment.change({ time: next })} />
      <Button
        size="sm"
        variant="ghost"
        icon={<ImagePlus />}
        disabled={isImageBlocked}
        title={
          isImageBlocked ? t(limitKey, { n: MAX_MOMENT_IMAGES }) : t(isEditor ? 'diary.media.image' : 'diary.addImage')
        }
        aria-label={t('diary.media.image')}
        onClick={() => void addPicked(pickFiles(imageTypes))}
      >
        <span className="@max-lg:sr-only">{t('diary.media.image')}</span>
        {(imageCount > 0 || (isEditor && items.length > 0)) && (
          <span className="text-tertiary tabular-nums">{`${imageCount}/${MAX_MOMENT_IMAGES}`}</span>
        )}
      </Button>
      <MediaSourceMenu
        isCameraDisabled={isImageBlocked}
        isVideoDisabled={isVideoBlocked}
        onCamera={() => void addPicked(pickFile('image/*', 'environment'))}
        onVideo={() => void addPicked(pickFile(videoTypes))}
        onRecord={() => void addPicked(pickFile('video/*', 'environment'))}
      />
    </>
  )
}

/**
 * Choosing and recording a video share one flag, as both add a video. The callbacks take no files,
 * because picking them is up to the parent.
 */
interface MediaSourceMenuProps {
  isCameraDisabled: boolean
  isVideoDisabled: boolean
  onCamera(): void
  onVideo(): void
  onRecord(): void
}

/**
 * The trigger is disabled when no entry could be used. With one image and room for more, the menu
 * still opens for the camera while both video entries are disabled. With the maximum of images, it
 * doesn't open at all.
 */
function MediaSourceMenu({ isCameraDisabled, isVideoDisabled, onCamera, onVideo, onRecord }: MediaSourceMenuProps) {
  const { t } = useTranslation()
  return (
    <Menu
      side="top"
      trigger={
        <Button
          size="sm"
          variant="ghost"
          icon={<Ellipsis />}
          title={t('diary.media.more')}
          disabled={isCameraDisabled && isVideoDisabled}
        >
          <span className="@max-lg:sr-only">{t('diary.media.more')}</span>
        </Button>
      }
    >
      <MenuItem icon={<Camera />} disabled={isCameraDisabled} onSelect={onCamera}>
        {t('diary.media.camera')}
      </MenuItem>
      <MenuItem icon={<Clapperboard />} disabled={isVideoDisabled} onSelect={onVideo}>
        {t('diary.media.video')}
      </MenuItem>
      <MenuItem icon={<Video />} disabled={isVideoDisabled} onSelect={onRecord}>
        {t('diary.media.record')}
      </MenuItem>
    </Menu>
  )
}

/**
 * The chosen mood belongs to the parent, where '' means none. The open state is kept here, because
 * a choice has to close the popover.
 */
function MoodPicker({ mood, onChange }: { mood: string; onChange(mood: string): void }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Undefined if no mood matches, in which case the button falls back to the general icon and
  // label.
  const selected = findMood(mood)
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      label={t('diary.mood')}
      trigger={
        <Button size="sm" variant="ghost" aria-pressed={selected !== undefined} icon={selected ? undefined : <Smile />}>
          {selected && <span aria-hidden>{selected.emoji}</span>}
          <span className="@max-lg:sr-only">{t(selected?.labelKey ?? 'diary.mood')}</span>
        </Button>
      }
    >
      <div className="grid grid-cols-6 gap-1">
        {MOMENT_MOODS.map(({ value, emoji, labelKey }) => (
          <button
            key={value}
            type="button"
            title={t(labelKey)}
            aria-label={t(labelKey)}
            aria-pressed={value === mood}
            onClick={() => {
              // Pressing the current mood again removes it, as there is no separate button for
              // that.
              onChange(value === mood ? '' : value)
              setOpen(false)
            }}
            className="grid size-9 place-items-center rounded-button text-xl hover:bg-hover aria-pressed:bg-accent-muted"
          >
            {emoji}
          </button>
        ))}
      </div>
    </Popover>
  )
}

/**
 * `time` is a local date and time without a zone, or '' if none was chosen. The button shows it
 * with a space in place of the `T`, so `2024-05-01T09:30` reads `2024-05-01 09:30`. Complete input
 * is reported at once, not on confirmation, so closing the panel doesn't undo it.
 */
function TimePicker({ time, isEditor, onChange }: { time: string; isEditor: boolean; onChange(time: string): void }) {
  const { t } = useTranslation()
  /** The local time at which the panel was opened, '' while it is closed. */
  const [openedAt, setOpenedAt] = useState('')
  // Also forgets the opening time, so the next opening prefills the field with the time at that
  // point.
  const close = () => setOpenedAt('')
  return (
    <Popover
      open={openedAt !== ''}
      onOpenChange={(isOpen) => setOpenedAt(isOpen ? toLocalDateTime() : '')}
      label={t('diary.customDate')}
      trigger={
        <Button
          size="sm"
          variant="ghost"
          icon={<CalendarDays />}
          title={t('diary.customDate')}
          aria-pressed={time !== ''}
        >
          <span className={time ? undefined : '@max-lg:sr-only'}>
            {time ? time.replace('T', ' ') : t('diary.date')}
          </span>
        </Button>
      }
      className="w-72"
    >
      <p className="pb-2 text-sm text-tertiary">{t(isEditor ? 'diary.editDateHint' : 'diary.customDateHint')}</p>
      <form
        onSubmit={(event) => {
          event.preventDefault()
          // Complete values were already reported while they were entered, so there is nothing to
          // take over from the field here. An empty field is the exception: the change handler
          // ignores it, so the time is removed on confirmation.
          if (!new FormData(event.currentTarget).get('time')) onChange('')
          close()
        }}
      >
        {/* Prefilled, so that a changed day has a time, too. Unfinished dates don't replace the last complete one. */}
        <DateInput
          type="datetime-local"
          name="time"
          min="1000-01-01T00:00"
          aria-label={t('diary.customDate')}
          value={time || openedAt}
          onChange={(next) => datetimeLocalToIso(next) && onChange(next)}
        />
        <div className="flex justify-end gap-2 pt-3">
          {!isEditor && (
            <Button
              size="sm"
              variant="ghost"
              onClick={() => {
                // Clears the time directly, whatever the field contains.
                onChange('')
                close()
              }}
            >
              {t('diary.clearDate')}
            </Button>
          )}
          <Button size="sm" type="submit">
            {t('diary.confirmDate')}
          </Button>
        </div>
      </form>
    </Popover>
  )
}

interface MediaTilesProps {
  items: readonly ComposerMediaItem[]
  onRemove(item: ComposerMediaItem): void
  onRetry(item: ComposerMediaItem): void
}

/**
 * Images get square tiles of one column. Videos are wider: they span all four columns of the
 * narrow grid, and three of the five in the wide one. `localKey` identifies a tile, so it must
 * stay the same while the item's status changes, or React would build the tile and its video anew.
 */
export function MediaTiles({ items, onRemove, onRetry }: MediaTilesProps) {
  const { t } = useTranslation()
  if (items.length === 0) return null
  return (
    <ul className="grid grid-cols-4 gap-2 py-2 md:grid-cols-5">
      {items.map((item) => (
        <li key={item.localKey} className={clsx('min-w-0', item.type === 'video' && 'col-span-4 md:col-span-3')}>
          <div
            className={clsx(
              'relative overflow-hidden rounded-card bg-hover',
              item.type === 'video' ? 'aspect-video' : 'aspect-square',
            )}
          >
            {item.type === 'video' ? (
              // biome-ignore lint/a11y/useMediaCaption: a user's recording has no captions
              <video
                src={item.previewUrl}
                controls
                playsInline
                preload="metadata"
                className="size-full object-contain"
              />
            ) : (
              <img src={item.previewUrl} alt="" className="size-full object-cover" />
            )}
            {item.status === 'uploading' && (
              <span className={clsx(overlayClass, 'grid place-items-center')}>
                <Spinner />
              </span>
            )}
            {isNotUploaded(item) && (
              <button
                type="button"
                aria-label={t('diary.retry')}
                title={item.errorMessage}
                onClick={() => onRetry(item)}
                className={clsx(overlayClass, 'grid place-items-center')}
              >
                <RotateCw className="size-5" />
              </button>
            )}
            <IconButton
              label={t('diary.media.remove')}
              onClick={() => onRemove(item)}
              // Without an enlarged touch area, which would cover the retry button in the middle.
              className={clsx(
                'absolute! top-1 right-1 size-6! rounded-full bg-elevated-solid shadow-floating',
                !isNotUploaded(item) && 'ui-reach',
              )}
            >
              <X />
            </IconButton>
          </div>
          {isNotUploaded(item) && (
            <p title={item.errorMessage} className="mt-1 text-balance text-center text-secondary text-xs">
              {t(item.status === 'waiting' ? 'diary.fileWaits' : 'diary.uploadFailed')}
            </p>
          )}
        </li>
      ))}
    </ul>
  )
}

/** Shown on images, so it is the same in every theme. */
const overlayClass = 'absolute inset-0 bg-black/50 text-white'
/**
 * Both statuses get the retry button and a line of text below the tile, and differ in that text
 * alone: `waiting` says that the file waits, `error` that the upload failed. An item that is
 * uploading shows the spinner instead.
 */
const isNotUploaded = ({ status }: ComposerMediaItem) => status === 'waiting' || status === 'error'
