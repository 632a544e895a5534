/*
 * Shows a bubble beside an element while the pointer rests on it or the keyboard focuses it.
 * `Tooltip` clones its child with extra handlers, so no wrapper disturbs the layout. Its `anchor`
 * is both the open state and the element to place the bubble at; `Bubble` is mounted only while
 * there is one, positions itself and listens for scrolling and keys that hide it. `lastHiddenAt`
 * is shared by all tooltips, so that moving along a toolbar doesn't repeat the delay.
 */
import {
  cloneElement,
  createContext,
  type FocusEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  type SyntheticEvent,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { placeTooltip, type Side } from './menuPlacement'

interface TooltipProviderProps {
  /** Changes a text when it is shown, for example to add its shortcut. */
  formatText?(text: string): string
  children: ReactNode
}

export interface TooltipProps {
  /**
   * If this is empty, the child is rendered unchanged. Only a plain string goes through
   * `formatText`.
   */
  content: ReactNode
  side?: Side
  /** A single element that accepts pointer and focus handlers. */
  children: ReactElement
}

/**
 * Milliseconds that the pointer has to rest on the element. Keyboard focus shows the tooltip
 * without this delay.
 */
const delay = 450
/** Keys that activate a button, which hides its tooltip. */
const activationKeys = ['Enter', ' ', 'ArrowDown']
/** Milliseconds after a tooltip during which the next one appears without delay. */
const maxGap = 250
/**
 * The default returns the text as it is, so a tooltip also works without a provider.
 */
const TextFormatter = createContext((text: string) => text)
/**
 * If a tooltip was hidden at 1000 and the pointer enters the next element at 1200, the gap of 200
 * is below `maxGap` and the delay is 0. At 1300 it would be 450 again.
 */
let lastHiddenAt = 0

export function TooltipProvider({ formatText = unchanged, children }: TooltipProviderProps) {
  return <TextFormatter value={formatText}>{children}</TextFormatter>
}

const unchanged = (text: string) => text

export function Tooltip({ content, side = 'bottom', children }: TooltipProps) {
  const [anchor, setAnchor] = useState<Element | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const id = useId()
  useEffect(() => () => clearTimeout(timer.current), [])
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!content) return children

  const show = (element: Element, showDelay: number) => {
    // Hover and focus share one timer, so the later of the two replaces the earlier.
    clearTimeout(timer.current)
    // A tooltip would cover the menu that the button has opened.
    timer.current = setTimeout(() => element.ariaExpanded !== 'true' && setAnchor(element), showDelay)
  }

  const hide = () => {
    clearTimeout(timer.current)
    // Nothing was visible, only a timer was waiting. This must not count as hidden, or the next
    // tooltip would skip its delay.
    if (!anchor) return
    lastHiddenAt = Date.now()
    setAnchor(null)
  }

  const props = children.props as Record<string, unknown>
  /** Runs `respond` after the element's own handler. */
  const withHandler = (name: string, respond: (event: never) => void) => ({
    // The clone's prop replaces the child's handler of the same name, so that one has to be called
    // from here.
    [name]: (event: SyntheticEvent) => {
      ;(props[name] as ((event: SyntheticEvent) => void) | undefined)?.(event)
      respond(event as never)
    },
  })
  return (
    <>
      {cloneElement(children as ReactElement<Record<string, unknown>>, {
        ...(anchor && { 'aria-describedby': id }),
        ...withHandler('onPointerEnter', ({ pointerType, currentTarget }: PointerEvent) => {
          if (pointerType !== 'touch') show(currentTarget, Date.now() - lastHiddenAt < maxGap ? 0 : delay)
        }),
        ...withHandler('onPointerLeave', hide),
        ...withHandler('onPointerDown', hide),
        // When a menu closes, its button gets the focus. After a mouse click, this must not show the tooltip.
        ...withHandler('onFocus', ({ currentTarget }: FocusEvent) => {
          if (currentTarget.matches(':focus-visible')) show(currentTarget, 0)
        }),
        ...withHandler('onBlur', hide),
      })}
      {anchor && (
        <Bubble anchor={anchor} id={id} side={side} onHide={hide}>
          {content}
        </Bubble>
      )}
    </>
  )
}

interface BubbleProps {
  anchor: Element
  id: string
  side: Side
  onHide(): void
  children: ReactNode
}

function Bubble({ anchor, id, side, onHide, children }: BubbleProps) {
  const formatText = useContext(TextFormatter)
  const bubble = useRef<HTMLDivElement>(null)
  // Runs after each render, without a dependency list, because new content can change the size.
  // Writing to the style directly avoids another render.
  useLayoutEffect(() => {
    if (!bubble.current) return
    const { offsetWidth: width, offsetHeight: height, style } = bubble.current
    const view = { width: window.innerWidth, height: window.innerHeight }
    const { x, y } = placeTooltip(anchor.getBoundingClientRect(), side, { width, height }, view)
    Object.assign(style, { left: `${x}px`, top: `${y}px` })
  })

  useEffect(() => {
    // Only scrolling in a container of the anchor can move it away from its tooltip. Other scroll
    // areas are ignored.
    const hideOnScroll = ({ target }: Event) => target instanceof Node && target.contains(anchor) && onHide()
    const hideOnKey = ({ key }: KeyboardEvent) => (key === 'Escape' || activationKeys.includes(key)) && onHide()
    window.addEventListener('scroll', hideOnScroll, true)
    // Capturing notices the key even if a handler further down stops the event. The event itself
    // goes on, so the key keeps its usual effect.
    window.addEventListener('keydown', hideOnKey, true)
    return () => {
      window.removeEventListener('scroll', hideOnScroll, true)
      window.removeEventListener('keydown', hideOnKey, true)
    }
  })
  return createPortal(
    <div
      ref={bubble}
      id={id}
      role="tooltip"
      className="pointer-events-none fixed z-tooltip w-max max-w-72 animate-fade-in select-none rounded-button bg-tooltip px-2 py-1 text-on-tooltip text-sm"
    >
      {typeof children === 'string' ? formatText(children) : children}
    </div>,
    document.body,
  )
}
