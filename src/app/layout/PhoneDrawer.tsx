import { AnimatePresence, motion } from 'motion/react'
import { type PointerEvent, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useAppActions, useAppValue } from '@/shell/store'
import { focusOrigin, giveFocusBack } from '@/ui/returnFocus'
import { NavRail } from '../rail/NavRail'
import { columns } from './screens'

const slide = { type: 'spring', bounce: 0, duration: 0.35 } as const

/** On phones, rail and sidebar come in from the left. */
export function PhoneDrawer() {
  const isOpen = useAppValue((state) => state.mobileSidebarOpen)
  return <AnimatePresence>{isOpen && <OpenDrawer />}</AnimatePresence>
}

function OpenDrawer() {
  const { t } = useTranslation()
  const { setMobileSidebar } = useAppActions()
  const panel = useRef<HTMLDivElement>(null)
  const press = useBackdropPress(() => setMobileSidebar(false))

  useEffect(() => {
    const origin = focusOrigin()
    panel.current?.focus({ preventScroll: true })
    return () => giveFocusBack(origin)
  }, [])

  const { Sidebar } = columns
  return (
    <>
      <motion.div
        className="fixed inset-0 z-40 bg-backdrop backdrop-blur-sm"
        initial={{ opacity: 0 }}
        animate={{ opacity: 1 }}
        exit={{ opacity: 0 }}
        {...press}
      />
      <motion.div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label={t('sidebar.navigation')}
        tabIndex={-1}
        className="fixed inset-y-0 left-0 z-drawer flex w-[88%] max-w-[380px] bg-sidebar-solid pb-(--safe-area-bottom) outline-none"
        initial={{ x: '-100%' }}
        animate={{ x: 0 }}
        exit={{ x: '-100%' }}
        transition={slide}
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.defaultPrevented) setMobileSidebar(false)
        }}
      >
        <NavRail variant="mobile" />
        <div className="flex min-w-0 flex-1 flex-col">{Sidebar && <Sidebar />}</div>
      </motion.div>
    </>
  )
}

const furthest = 8

/** A tap closes; a press that began elsewhere, or that moved on, does not. */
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
      if ((event.clientX - from.x) ** 2 + (event.clientY - from.y) ** 2 <= furthest ** 2) close()
    },
    onPointerCancel: () => {
      start.current = null
    },
  }
}
