/*
 * Fills the screen with one video moment at a time and fetches further pages as the viewer gets
 * near the end. VideoFeed owns the list, the index, the cursor and the load state, while
 * MomentVideoFeed turns keys, wheel, swipes and buttons into steps and reports the new index back.
 * That report both moves the feed and decides whether the next page is fetched. Mute and gesture
 * state live in the player view and outlast the switch to another video, while expanded text
 * collapses again.
 */
import clsx from 'clsx'
import { ChevronDown, ChevronUp, Video, Volume2, VolumeX, X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { DiaryPost } from '@/api/routes/diary'
import type { DayRange } from '@/api/routes/habits'
import { RelativeTime } from '@/notes/RelativeTime'
import { Button } from '@/ui/Button'
import { useLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { MomentMarkdown } from './MomentMarkdown'
import { diaryMediaUrl, momentMediaList } from './media'
import { formatMomentTime } from './momentTime'
import { momentMoodEmoji } from './moods'
import '../texts'

const pageSize = 20
/**
 * Milliseconds, compared with event timestamps. One trackpad flick sends many wheel events, and
 * without this pause it would skip several videos.
 */
const wheelDelay = 400
const maxSwipeDuration = 1000
const buttonClass = 'grid size-10 place-items-center rounded-full bg-white/15 hover:bg-white/25 disabled:opacity-50'

/** Shows the video moments of a period one after another. */
export function VideoFeed({ workspaceId, range, onClose }: { workspaceId: string; range: DayRange; onClose(): void }) {
  const [items, setItems] = useState<readonly DiaryPost[]>([])
  const [index, setIndex] = useState(0)
  // A null cursor asks for the first page.
  const [nextPage, setNextPage] = useState<{ cursor: string | null; hasMore: boolean }>({ cursor: null, hasMore: true })
  const [state, setState] = useState<'loading' | 'more' | 'ready' | 'failed'>('loading')

  // Serves the first page, later pages and retries. Its identity changes with the range object and
  // the workspace, and the effect below then fetches the first page again, so a caller should keep
  // the same range object between renders.
  const load = useCallback(
    async (cursor: string | null) => {
      // 'loading' replaces the whole view with a spinner, while 'more' keeps the current video and
      // adds a line to the footer.
      setState(cursor ? 'more' : 'loading')
      try {
        const page = await api.getDiaryTimeline(cursor, pageSize, { ...range, mediaType: 'video' }, workspaceId)
        // The updater reads the newest list, so load needs no dependency on items. If a page
        // repeats a moment, the known one stays: a, b followed by a page with b, c gives a, b, c.
        setItems((before) => {
          const ids = new Set(before.map(({ id }) => id))
          return [...before, ...page.items.filter(({ id }) => !ids.has(id))]
        })
        setNextPage({ cursor: page.nextCursor, hasMore: page.hasMore })
        setState('ready')
      } catch (error) {
        console.error(cursor ? 'Load more video feed failed:' : 'Load video feed failed:', error)
        // The cursor and the items stay as they were, so a retry asks for the same page again.
        setState('failed')
      }
    },
    [range, workspaceId],
  )

  useEffect(() => void load(null), [load])
  return (
    <MomentVideoFeed
      items={items}
      index={index}
      onClose={onClose}
      hasMore={nextPage.hasMore}
      loading={state === 'loading'}
      isLoadingMore={state === 'more'}
      hasFailed={state === 'failed'}
      onIndexChange={(to) => {
        setIndex(to)
        // Loads more near the end. After an error, it retries at the next move.
        if (to >= items.length - 3 && nextPage.hasMore && nextPage.cursor && state !== 'more')
          void load(nextPage.cursor)
      }}
      onRetry={() => void load(nextPage.cursor)}
    />
  )
}

interface MomentVideoFeedProps {
  items: readonly DiaryPost[]
  index: number
  hasMore: boolean
  loading: boolean
  isLoadingMore: boolean
  /**
   * Only read when there is no current item, so a failed later page leaves the video on screen.
   */
  hasFailed: boolean
  onClose(): void
  onIndexChange(index: number): void
  onRetry(): void
}

function MomentVideoFeed({
  items,
  index,
  hasMore,
  loading,
  isLoadingMore,
  hasFailed,
  onClose,
  onIndexChange,
  onRetry,
}: MomentVideoFeedProps) {
  const { t } = useTranslation()
  // Browsers usually let only muted videos start without a click. The choice is kept here, so the
  // sound stays on for the following videos once the viewer has turned it on.
  const [isMuted, setMuted] = useState(true)
  const [isExpanded, setExpanded] = useState(false)
  const wheelBlockedUntil = useRef(0)
  const touchStart = useRef<{ y: number; startedAt: number } | null>(null)
  const player = useRef<HTMLVideoElement>(null)
  useLayer(true, onClose)

  const item = items[index]
  // A moment with several videos shows only its first. Without an item, video and url are
  // undefined too.
  const video = item && momentMediaList(item).find(({ type }) => type === 'video')
  const url = video && diaryMediaUrl(video.id)
  // biome-ignore lint/correctness/useExhaustiveDependencies: starts another video immediately
  useEffect(() => {
    // The url is also the key of the video element, so another url mounts a new element. Effects
    // run after that, and the ref already points to the new video.
    player.current?.play().catch(() => {}) // the browser requires a click first
    setExpanded(false)
  }, [url])

  const moveBy = (step: number) => {
    // Past either end the lookup gives undefined and nothing happens, so the feed doesn't wrap
    // around.
    if (items[index + step]) onIndexChange(index + step)
  }

  const stepsByKey: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }
  // The dialog is held open by a fixed prop. Escape only reports through onOpenChange, and the
  // feed disappears when the parent stops rendering it.
  return (
    <Radix.Root open onOpenChange={onClose}>
      <Radix.Portal>
        <Radix.Content
          aria-describedby={undefined}
          onKeyDown={(event) => {
            const step = stepsByKey[event.key]
            if (!step) return
            event.preventDefault()
            moveBy(step)
          }}
          onWheel={({ deltaY, timeStamp }) => {
            if (timeStamp < wheelBlockedUntil.current || Math.abs(deltaY) < 30) return
            // A step at 1000 ms blocks the wheel until 1400 ms. Movements below 30 return earlier
            // and don't start this pause.
            wheelBlockedUntil.current = timeStamp + wheelDelay
            moveBy(deltaY > 0 ? 1 : -1)
          }}
          onTouchStart={(event) => {
            touchStart.current = { y: event.touches[0]?.clientY ?? 0, startedAt: event.timeStamp }
          }}
          onTouchEnd={(event) => {
            const start = touchStart.current
            // Cleared before the checks, so that one touch moves the feed at most once.
            touchStart.current = null
            if (!start || event.timeStamp - start.startedAt > maxSwipeDuration) return
            // Positive when the finger moved up: from y 600 to y 500 gives 100, which is more than
            // 50 and shows the next video. A missing end point gives 0 and no move.
            const distance = start.y - (event.changedTouches[0]?.clientY ?? start.y)
            if (Math.abs(distance) > 50) moveBy(distance > 0 ? 1 : -1)
          }}
          className="fixed inset-0 z-dialog flex flex-col bg-black text-white outline-none"
        >
          <Radix.Title className="sr-only">{t('diary.videoFeed')}</Radix.Title>
          {loading ? (
            <div className="grid flex-1 place-items-center">
              <Spinner />
            </div>
          ) : !item ? (
            <div className="grid flex-1 place-items-center">
              <div className="flex flex-col items-center gap-4">
                <Video className="size-12 opacity-50" />
                {t(hasFailed ? 'diary.loadFailed' : 'diary.noVideoPosts')}
                {hasFailed && <Button onClick={onRetry}>{t('diary.retry')}</Button>}
                <Button variant="outline" onClick={onClose}>
                  {t('diary.exitVideoFeed')}
                </Button>
              </div>
            </div>
          ) : (
            <>
              <header className="flex items-center justify-between p-4">
                <button
                  type="button"
                  title={t('diary.exitVideoFeed')}
                  aria-label={t('diary.exitVideoFeed')}
                  onClick={onClose}
                  className={buttonClass}
                >
                  <X />
                </button>
                <span className="tabular-nums">{`${index + 1} / ${items.length}`}</span>
                <button
                  type="button"
                  title={t(isMuted ? 'diary.unmuted' : 'diary.muted')}
                  aria-label={t(isMuted ? 'diary.unmuted' : 'diary.muted')}
                  onClick={() => setMuted(!isMuted)}
                  className={buttonClass}
                >
                  {isMuted ? <VolumeX /> : <Volume2 />}
                </button>
              </header>
              <div className="flex min-h-0 flex-1 items-center justify-center gap-4">
                {url && (
                  <video
                    key={url}
                    ref={player}
                    src={url}
                    controls
                    playsInline
                    muted={isMuted}
                    preload="metadata"
                    className="max-h-full w-full max-w-[480px] object-contain"
                  />
                )}
                <div className="flex flex-col gap-3 max-md:hidden">
                  <button
                    type="button"
                    aria-label={t('diary.previousVideo')}
                    disabled={index === 0}
                    onClick={() => moveBy(-1)}
                    className={buttonClass}
                  >
                    <ChevronUp />
                  </button>
                  <button
                    type="button"
                    aria-label={t('diary.nextVideo')}
                    disabled={index === items.length - 1 && !hasMore}
                    onClick={() => moveBy(1)}
                    className={buttonClass}
                  >
                    <ChevronDown />
                  </button>
                </div>
              </div>
              <footer className="mx-auto w-full max-w-xl space-y-1 p-5">
                <p className="flex items-center gap-2 text-white/70">
                  <span>{momentMoodEmoji(item.mood)}</span>
                  {item.creatorName && <span>{`@${item.creatorName}`}</span>}
                  <span>
                    <RelativeTime value={item.createdAt} format={formatMomentTime} />
                  </span>
                </p>
                {item.contentText.trim() && (
                  <button
                    type="button"
                    onClick={() => setExpanded(!isExpanded)}
                    className={clsx('block w-full text-left', !isExpanded && 'line-clamp-3')}
                  >
                    <MomentMarkdown content={item.contentText.trim()} />
                  </button>
                )}
                {isLoadingMore && (
                  <p className="flex items-center gap-2 text-white/70">
                    <Spinner />
                    {t('diary.loadingVideos')}
                  </p>
                )}
                {index === items.length - 1 && !hasMore && <p className="text-white/70">{t('diary.noMoreVideos')}</p>}
              </footer>
            </>
          )}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
