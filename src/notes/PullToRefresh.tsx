/*
 * Slides the list down with the finger and refreshes it on release. `start` decides whether a
 * touch counts, `move` turns its distance into `pull`, and `end` refreshes or lets the list spring
 * back.
 */
import clsx from 'clsx'
import { RefreshCw } from 'lucide-react'
import { type ReactNode, type RefObject, type TouchEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

interface PullToRefreshProps {
  /** The scrolling element. Pulling only works when it is scrolled to the top. */
  scroller: RefObject<HTMLElement | null>
  /**
   * A rejection is swallowed here, so the caller has to show errors.
   */
  onRefresh(): Promise<unknown>
  children: ReactNode
}

/**
 * Heights after applying `pullFactor`: 70 px takes about 156 px of finger travel, and the limit of
 * 120 px is reached at about 267 px.
 */
const minPull = 70
const maxPull = 120
const pullFactor = 0.45
const refreshingHeight = 42

/** Reloads a list when the user pulls it down on a touch screen. */
export function PullToRefresh({ scroller, onRefresh, children }: PullToRefreshProps) {
  const { t } = useTranslation()
  // `null` while no touch counts as a pull.
  const startY = useRef<number | null>(null)
  const [pull, setPull] = useState(0)
  const [isRefreshing, setRefreshing] = useState(false)

  const start = (event: TouchEvent) => {
    // Elastic scrolling can make `scrollTop` negative, hence `<=`. A touch that starts further
    // down never becomes a pull.
    const isAllowed = !isRefreshing && (scroller.current?.scrollTop ?? 0) <= 0
    startY.current = isAllowed ? (event.touches[0]?.clientY ?? null) : null
  }

  const move = (event: TouchEvent) => {
    const finger = event.touches[0]
    if (startY.current !== null && finger && !isRefreshing) setPull(getPullHeight(finger.clientY - startY.current))
  }

  const end = async () => {
    startY.current = null
    if (isRefreshing || pull === 0) return
    if (pull >= minPull) {
      setRefreshing(true)
      setPull(refreshingHeight)
      // The list shows the error itself.
      await onRefresh().catch(() => {})
      setRefreshing(false)
    }
    setPull(0)
  }

  // False during a refresh, as 42 is below 70, so the styles test `isRefreshing` too.
  const isReady = pull >= minPull
  // The transition is off while pulling, or the list would lag behind the finger.
  const isPulling = pull > 0 && !isRefreshing
  return (
    <div
      onTouchStart={start}
      onTouchMove={move}
      onTouchEnd={end}
      onTouchCancel={() => {
        // A cancelled touch never refreshes, however far it went.
        startY.current = null
        if (!isRefreshing) setPull(0)
      }}
      className="relative flex min-h-0 flex-1 flex-col overflow-hidden"
    >
      {pull > 10 && (
        <div
          role="status"
          style={{ height: pull }}
          className="absolute inset-x-0 top-0 flex items-center justify-center gap-2 text-sm text-tertiary"
        >
          <RefreshCw
            style={isRefreshing ? undefined : { transform: `rotate(${Math.min(pull / minPull, 1) * 360}deg)` }}
            className={clsx(
              'size-4',
              isRefreshing && 'animate-spin',
              (isRefreshing || isReady) && 'text-accent-strong',
            )}
          />
          {t(isRefreshing ? 'noteList.refreshing' : isReady ? 'noteList.releaseToRefresh' : 'noteList.pullToRefresh')}
        </div>
      )}
      <div
        style={pull > 0 ? { transform: `translateY(${pull}px)` } : undefined}
        className={clsx('flex min-h-0 flex-1 flex-col', !isPulling && 'transition-transform duration-300 ease-out')}
      >
        {children}
      </div>
    </div>
  )
}

/**
 * 100 px gives 45, 300 px is capped at 120, and moving up gives 0.
 */
const getPullHeight = (distance: number) => (distance > 0 ? Math.min(maxPull, distance * pullFactor) : 0)
