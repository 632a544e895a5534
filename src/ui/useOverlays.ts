import {
  type ComponentType,
  cloneElement,
  createElement,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  useEffect,
  useState,
} from 'react'
import { announce } from '@/lib/events'

/** Dialogs, menus and popovers, a tenth of the start-up code, load right after the page is visible or on first use. */
type Overlays = typeof import('./overlays')

let loadedOverlays: Overlays | null = null

export async function loadOverlays(): Promise<void> {
  loadedOverlays ??= await import('./overlays')
}

/** The overlays once `isOpen` is true and their code has loaded, null before. Calls `cancel` if loading fails. */
export function useOverlays(isOpen: boolean, cancel: () => void): Overlays | null {
  const [overlays, setOverlays] = useState(loadedOverlays)
  if (!overlays && isOpen && loadedOverlays) setOverlays(loadedOverlays)
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads once for each opening
  useEffect(() => {
    if (overlays || !isOpen) return
    loadOverlays().then(
      () => setOverlays(loadedOverlays),
      (error) => {
        console.error('[App] overlays not loaded:', error)
        announce('sorna:code-missing')
        cancel()
      },
    )
  }, [overlays, isOpen])

  return overlays
}

interface OverlayTriggerProps {
  trigger: ReactElement
  open?: boolean
  onOpenChange?(open: boolean): void
}

/** For menus and popovers. Renders only the trigger until the first use: replacing it earlier would lose its focus. */
export function useOverlayTrigger(kind: 'menu' | 'dialog', { trigger, open, onOpenChange }: OverlayTriggerProps) {
  const [isLocallyOpen, setLocallyOpen] = useState(false)
  const isOpen = open ?? isLocallyOpen
  const handleOpenChange = (next: boolean) => {
    setLocallyOpen(next)
    onOpenChange?.(next)
  }

  const overlays = useOverlays(isOpen, () => handleOpenChange(false))
  const { onClick, onKeyDown } = trigger.props as Record<string, ((event: unknown) => void) | undefined>
  const button =
    !overlays &&
    cloneElement(trigger as ReactElement<Record<string, unknown>>, {
      'aria-haspopup': kind,
      'aria-expanded': isOpen,
      onClick: (event: MouseEvent) => {
        onClick?.(event)
        if (!event.defaultPrevented) handleOpenChange(true)
      },
      onKeyDown: (event: KeyboardEvent) => {
        onKeyDown?.(event)
        if (kind !== 'menu' || event.key !== 'ArrowDown') return
        event.preventDefault()
        handleOpenChange(true)
      },
    })
  return { overlays, button, state: { open: isOpen, onOpenChange: handleOpenChange } }
}

/** A part of an overlay, such as `MenuItem`. Use it only inside of an open overlay, whose code has loaded. */
export function createOverlayPart<T extends keyof Overlays>(name: T): Overlays[T] {
  // biome-ignore lint/correctness/noComponentHookFactories: made once, when the module that needs it loads
  const Part = (props: object) => loadedOverlays && createElement(loadedOverlays[name] as ComponentType<object>, props)
  return Part as Overlays[T]
}
