import clsx from 'clsx'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useAppActions, useAppValue } from '@/shell/store'
import { ErrorBoundary } from '@/ui/ErrorBoundary'
import { useLayer } from '@/ui/layers'
import { focusOrigin, giveFocusBack } from '@/ui/returnFocus'
import { NavRail } from '../rail/NavRail'
import { columns } from './screens'

const maxDistance = 8

export function PhoneDrawer() {
  const isOpen = useAppValue(({ mobileSidebarOpen }) => mobileSidebarOpen)
  const [isDrawn, setDrawn] = useState(isOpen)
  if (isOpen && !isDrawn) setDrawn(true)
  return isDrawn && <Drawer isLeaving={!isOpen} onGone={() => setDrawn(false)} />
}

function Drawer({ isLeaving, onGone }: { isLeaving: boolean; onGone(): void }) {
  const { t } = useTranslation()
  const { setMobileSidebar } = useAppActions()
  const panel = useRef<HTMLDivElement>(null)
  const close = () => setMobileSidebar(false)
  const press = useBackdropPress(close)
  useLayer(!isLeaving, close)

  useEffect(() => {
    const origin = focusOrigin()
    panel.current?.focus({ preventScroll: true })
    return () => giveFocusBack(origin)
  }, [])

  const { Sidebar } = columns
  return (
    <>
      <div
        className={clsx(
          'fixed inset-0 z-40 bg-backdrop backdrop-blur-sm',
          isLeaving ? 'animate-fade-out' : 'animate-fade-in',
        )}
        {...press}
      />
      <div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label={t('sidebar.navigation')}
        tabIndex={-1}
        onAnimationEnd={(event) => isLeaving && event.target === event.currentTarget && onGone()}
        className={clsx(
          'fixed inset-y-0 left-0 z-drawer flex w-[88%] max-w-[380px] bg-sidebar-solid pb-(--safe-area-bottom) outline-none',
          isLeaving ? 'animate-slide-out-left' : 'animate-slide-in-left',
        )}
      >
        <NavRail variant="mobile" />
        <div className="flex min-w-0 flex-1 flex-col">
          <ErrorBoundary>
            <Sidebar />
          </ErrorBoundary>
        </div>
      </div>
    </>
  )
}

/** Closes on a tap, but not on a drag, or on a press that began elsewhere. */
export function useBackdropPress(close: () => void) {
  const start = useRef<{ x: number; y: number } | null>(null)
  return {
    onPointerDown: (event: PointerEvent) => {
      start.current = event.target === event.currentTarget ? { x: event.clientX, y: event.clientY } : null
    },
    onPointerUp: (event: PointerEvent) => {
      const from = start.current
      start.current = null
      if (!from || event.target !== event.currentTarget) return
      if ((event.clientX - from.x) ** 2 + (event.clientY - from.y) ** 2 <= maxDistance ** 2) close()
    },
    onPointerCancel: () => {
      start.current = null
    },
  }
}
