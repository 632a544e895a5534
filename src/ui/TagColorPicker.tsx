/*
 * A floating palette, rendered into the body so that no parent clips it. It starts at the
 * requested point, measures itself and moves to the place that `placeMenu` returns. It takes the
 * focus when it mounts and gives it back when it unmounts. It has no open state of its own: a
 * pick, a press outside, scrolling or resizing only calls `onClose`, and the owner has to remove
 * the component.
 */
import clsx from 'clsx'
import { Check } from 'lucide-react'
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { ignoreOpeningTouch } from './ContextMenu'
import { useLayer } from './layers'
import { placeMenu } from './menuPlacement'
import { captureFocus, returnFocus } from './returnFocus'
import { swallowTap } from './tapOutside'

interface TagColorPickerProps {
  /**
   * Relative to the window, because the panel is `fixed`.
   */
  x: number
  y: number
  /**
   * Upper and lower case don't matter: '#F85149' marks the first preset. A colour outside the
   * presets marks none.
   */
  currentColor: string
  title?: string
  /** The button that toggles the picker. */
  trigger?: RefObject<HTMLElement | null>
  onPick(color: string): void
  onClose(): void
}

/**
 * Keep these in lower case, since the current colour is converted before it is compared. Each may
 * occur only once, as it is also the React key.
 */
const presets = [
  '#f85149',
  '#f0883e',
  '#d29922',
  '#7ee787',
  '#58a6ff',
  '#bc8cff',
  '#f778ba',
  '#79c0ff',
  '#56d4dd',
  '#a5d6ff',
  '#ffa657',
  '#d2a8ff',
  '#ff7b72',
  '#8b949e',
  '#e6edf3',
  '#ffffff',
] as const

/**
 * These get a border and a black check mark, as they would hardly stand out otherwise. Write them
 * exactly as in `presets`.
 */
const lightColors: readonly string[] = ['#e6edf3', '#ffffff']

/** A palette for tag colours. Clicks outside, scrolling and resizing close it. */
export function TagColorPicker({ x, y, currentColor, title, trigger, onPick, onClose }: TagColorPickerProps) {
  const { t } = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  const [position, setPosition] = useState({ x, y })

  // A layout effect runs before the browser paints, so the palette isn't seen jumping from the raw
  // point. The offset sizes ignore CSS transforms, so an animation that scales the panel doesn't
  // falsify them.
  useLayoutEffect(() => {
    if (!root.current) return
    const { offsetWidth: width, offsetHeight: height } = root.current
    setPosition(placeMenu({ x, y }, { width, height }, { width: window.innerWidth, height: window.innerHeight }))
  }, [x, y])

  useEffect(ignoreOpeningTouch, [])
  useEffect(() => {
    // Has to come before the next line, which moves the focus into the palette.
    const returnTarget = captureFocus()
    root.current?.querySelector<HTMLElement>('[aria-pressed="true"], button')?.focus({ preventScroll: true })
    return () => returnFocus(returnTarget)
  }, [])

  useLayer(true, onClose)
  // Calls the latest `onClose`, so the listeners below needn't be registered again when the parent
  // passes a new function.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const closePicker = () => close()
    const closeOnOutsideEvent = ({ target, type }: Event) => {
      // The trigger counts as inside. Otherwise the press would close the palette and the click
      // that follows would open it again.
      if (target instanceof Node && [root, trigger].some((element) => element?.current?.contains(target))) return
      if (type === 'touchstart') swallowTap()
      closePicker()
    }
    document.addEventListener('mousedown', closeOnOutsideEvent)
    document.addEventListener('touchstart', closeOnOutsideEvent)
    // Scroll events of elements don't bubble. Capturing is what lets the document notice them.
    document.addEventListener('scroll', closePicker, true)
    window.addEventListener('resize', closePicker)
    return () => {
      document.removeEventListener('mousedown', closeOnOutsideEvent)
      document.removeEventListener('touchstart', closeOnOutsideEvent)
      // Needs the same `true` as above, or the listener would stay registered.
      document.removeEventListener('scroll', closePicker, true)
      window.removeEventListener('resize', closePicker)
    }
  }, [trigger])
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: only stops events from reaching the page behind
    // biome-ignore lint/a11y/useKeyWithClickEvents: only stops events from reaching the page behind
    <div
      ref={root}
      onContextMenu={(event) => event.preventDefault()}
      onMouseDown={(event) => event.stopPropagation()}
      onClick={(event) => event.stopPropagation()}
      style={{ left: position.x, top: position.y }}
      className="tag-input-area ui-panel fixed z-palette w-[180px] animate-menu-in p-2.5"
    >
      <p className="ui-caption mb-2 truncate">{title || t('tags.tagColor')}</p>
      <div className="grid grid-cols-8 gap-1">
        {presets.map((color) => {
          const isCurrent = color === currentColor.toLowerCase()
          const isLight = lightColors.includes(color)
          return (
            <button
              key={color}
              type="button"
              aria-label={color}
              aria-pressed={isCurrent}
              onClick={() => {
                // Runs for the current colour too, so `onPick` may get a value that changes
                // nothing.
                onPick(color)
                onClose()
              }}
              style={{ backgroundColor: color }}
              className={clsx(
                'grid size-4 place-items-center rounded-full transition-transform hover:scale-115',
                isLight && 'border border-line-strong',
                isCurrent && 'ring-2 ring-accent ring-offset-1 ring-offset-elevated-solid',
              )}
            >
              {isCurrent && <Check className={clsx('size-2.5 stroke-3', isLight ? 'text-black' : 'text-white')} />}
            </button>
          )
        })}
      </div>
    </div>,
    document.body,
  )
}
