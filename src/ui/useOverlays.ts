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

/**
 * What opens over the page (dialogs, menus, popovers) takes a tenth of all the code that one waits for at the start, and
 * nobody opens anything before the page stands. So it comes right after, or with the first press.
 */
type Overlays = typeof import('./overlays')

let loaded: Overlays | null = null

export async function loadOverlays(): Promise<void> {
  loaded ??= await import('./overlays')
}

/** null until something is to be open, and the code is there. `cancel`: it can't be had. */
export function useOverlays(isOpen: boolean, cancel: () => void): Overlays | null {
  const [overlays, setOverlays] = useState(loaded)
  if (!overlays && isOpen && loaded) setOverlays(loaded)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once for each opening
  useEffect(() => {
    if (overlays || !isOpen) return
    loadOverlays().then(
      () => setOverlays(loaded),
      (error) => {
        console.error('[App] overlays not loaded:', error)
        announce('sorna:code-missing')
        cancel()
      },
    )
  }, [overlays, isOpen])

  return overlays
}

interface Opening {
  trigger: ReactElement
  open?: boolean
  onOpenChange?(open: boolean): void
}

/** For what hangs on a button, which stands alone until it is pressed: changed earlier, it would lose the keyboard. */
export function useOpening(kind: 'menu' | 'dialog', { trigger, open, onOpenChange }: Opening) {
  const [isOwnOpen, setOwnOpen] = useState(false)
  const isOpen = open ?? isOwnOpen
  const change = (next: boolean) => {
    setOwnOpen(next)
    onOpenChange?.(next)
  }

  const overlays = useOverlays(isOpen, () => change(false))
  const { onClick, onKeyDown } = trigger.props as Record<string, ((event: unknown) => void) | undefined>
  const button =
    !overlays &&
    cloneElement(trigger as ReactElement<Record<string, unknown>>, {
      'aria-haspopup': kind,
      'aria-expanded': isOpen,
      onClick: (event: MouseEvent) => {
        onClick?.(event)
        if (!event.defaultPrevented) change(true)
      },
      onKeyDown: (event: KeyboardEvent) => {
        onKeyDown?.(event)
        if (kind !== 'menu' || event.key !== 'ArrowDown') return
        event.preventDefault()
        change(true)
      },
    })
  return { overlays, button, state: { open: isOpen, onOpenChange: change } }
}

/** A part of something open, by when the code is there. */
export function overlayPart<T extends keyof Overlays>(name: T): Overlays[T] {
  // biome-ignore lint/correctness/noComponentHookFactories: made once, when the module that needs it loads
  const Part = (props: object) => loaded && createElement(loaded[name] as ComponentType<object>, props)
  return Part as Overlays[T]
}
