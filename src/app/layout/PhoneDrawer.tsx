/*
 * Shows the navigation rail and the sidebar in a drawer that slides over the page. The store's
 * `mobileSidebarOpen` says whether it should be open, while `isMounted` keeps it in the tree until
 * its closing animation has ended. A tap on the backdrop only changes the store, and the end of
 * the animation then unmounts the drawer.
 */
import clsx from 'clsx'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useAppActions, useAppValue } from '@/shell/store'
import { ErrorBoundary } from '@/ui/ErrorBoundary'
import { useLayer } from '@/ui/layers'
import { captureFocus, returnFocus } from '@/ui/returnFocus'
import { NavRail } from '../rail/NavRail'
import { columns } from './screens'

/** Pixels between press and release that still count as a tap. */
const maxTapDistance = 8

export function PhoneDrawer() {
  const isOpen = useAppValue(({ mobileSidebarOpen }) => mobileSidebarOpen)
  const [isMounted, setMounted] = useState(isOpen)
  // Set during render, so React renders again with the drawer before anything is painted.
  if (isOpen && !isMounted) setMounted(true)
  return isMounted && <Drawer isClosing={!isOpen} onClosed={() => setMounted(false)} />
}

/**
 * Animation events bubble up from the content, so only the panel's own count, and only while
 * closing: the end of the slide-in must not unmount the drawer.
 */
function Drawer({ isClosing, onClosed }: { isClosing: boolean; onClosed(): void }) {
  const { t } = useTranslation()
  const { setMobileSidebar } = useAppActions()
  const panel = useRef<HTMLDivElement>(null)
  const close = () => setMobileSidebar(false)
  const backdropHandlers = useBackdropTap(close)
  useLayer(!isClosing, close)

  useEffect(() => {
    // Taken before the panel gets the focus, or the drawer itself would be remembered. The focus
    // goes back on unmount, so after the closing animation.
    const origin = captureFocus()
    panel.current?.focus({ preventScroll: true })
    return () => returnFocus(origin)
  }, [])

  const { Sidebar } = columns
  return (
    <>
      <div
        className={clsx(
          'fixed inset-0 z-40 bg-backdrop backdrop-blur-sm',
          isClosing ? 'animate-fade-out' : 'animate-fade-in',
        )}
        {...backdropHandlers}
      />
      <div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label={t('sidebar.navigation')}
        tabIndex={-1}
        onAnimationEnd={(event) => isClosing && event.target === event.currentTarget && onClosed()}
        className={clsx(
          'fixed inset-y-0 left-0 z-drawer flex w-[88%] max-w-[380px] bg-sidebar-solid pb-(--safe-area-bottom) outline-none',
          isClosing ? 'animate-slide-out-left' : 'animate-slide-in-left',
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

/** Pointer handlers that call `close` on a tap, but not after a drag or a press that began on another element. */
export function useBackdropTap(close: () => void) {
  const start = useRef<{ x: number; y: number } | null>(null)
  return {
    onPointerDown: (event: PointerEvent) => {
      start.current = event.target === event.currentTarget ? { x: event.clientX, y: event.clientY } : null
    },
    onPointerUp: (event: PointerEvent) => {
      const pressStart = start.current
      start.current = null
      if (!pressStart || event.target !== event.currentTarget) return
      // Compares squares, which spares the root: 8 px sideways gives 64 <= 64 and closes, while 6
      // px in both directions gives 72 and doesn't.
      if ((event.clientX - pressStart.x) ** 2 + (event.clientY - pressStart.y) ** 2 <= maxTapDistance ** 2) close()
    },
    onPointerCancel: () => {
      start.current = null
    },
  }
}
