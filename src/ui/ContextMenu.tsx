/*
 * Renders a menu into `document.body`, first at the requested point, then moved into the window
 * once its size is known. A mouse press or a keyboard click on an entry leads to `choose`, which
 * restores the focus before it reports the id to the owner. `submenuId` is shared by pointer and
 * keys: it opens a flyout beside its item, or replaces the list on narrow screens. Listeners and
 * the remembered focus live as long as the menu is mounted, and the cleanups of the effects undo
 * them.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import {
  Fragment,
  type MouseEvent as ReactMouseEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { focusAgain } from '@/lib/focusAgain'
import { isComposing } from '@/lib/isComposing'
import { placeFlyout, placeMenu } from './menuPlacement'
import { captureFocus, returnFocus } from './returnFocus'
import { useMediaQuery } from './useMediaQuery'

export interface ContextMenuItem {
  /** Passed to `onAction`. Unique within the menu. */
  id: string
  label: string
  icon?: ReactNode
  /** Display text, for example from `getShortcutLabel`. */
  shortcut?: string
  disabled?: boolean
  /**
   * Has no effect on the entries of a flyout.
   */
  danger?: boolean
  /**
   * Draws a line instead of an entry. The other fields are ignored then, apart from `id`, which
   * serves as the key.
   */
  separator?: boolean
  /** Items of the submenu. Only one level is supported. */
  children?: ContextMenuItem[]
}

interface ContextMenuProps {
  open: boolean
  x: number
  y: number
  items: readonly ContextMenuItem[]
  /** Set to the root element while the menu is open, so that the owner can detect clicks outside. */
  menuRef?: RefObject<HTMLDivElement | null>
  /**
   * Gets the ids of items without `children`. The menu stays open until the owner changes `open`.
   */
  onAction(id: string): void
  header?: string
  /** Shown below the items. */
  hint?: string
}

const hoverDelay = 150

/** A menu at the pointer. The owner opens and closes it, and runs the selected action. */
export function ContextMenu({ open, ...rest }: ContextMenuProps) {
  // Mounted only while open, so each opening starts without a submenu, and closing runs the
  // cleanups that restore the focus.
  return open ? createPortal(<OpenMenu {...rest} />, document.body) : null
}

function OpenMenu({ x, y, items, menuRef, onAction, header, hint }: Omit<ContextMenuProps, 'open'>) {
  const ownRef = useRef<HTMLDivElement>(null)
  const rootRef = menuRef ?? ownRef
  const [point, setPoint] = useState({ x, y })
  const [submenuId, setSubmenuId] = useState<string>()
  const hoverTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isNarrow = useMediaQuery('(max-width: 639.98px)')

  // If the point changes while the menu is open, the menu jumps there before the next paint. The
  // effect below then corrects the position.
  useLayoutEffect(() => setPoint({ x, y }), [x, y])

  // biome-ignore lint/correctness/useExhaustiveDependencies: other items change the size
  useEffect(() => {
    // `offsetWidth` and `offsetHeight` ignore CSS transforms, so a scaling animation would not
    // distort them. On narrow screens, opening a submenu swaps the list and changes the height,
    // hence the new measurement.
    const frame = requestAnimationFrame(() => {
      const root = rootRef.current
      if (root) setPoint(placeMenu({ x, y }, { width: root.offsetWidth, height: root.offsetHeight }, viewport()))
    })
    return () => cancelAnimationFrame(frame)
  }, [x, y, items, submenuId && isNarrow, rootRef])

  useEffect(() => () => clearTimeout(hoverTimer.current), [])
  useEffect(ignoreOpeningTouch, [])
  const restoreFocus = useMenuKeys(rootRef, submenuId, setSubmenuId)
  // Has to come after `useMenuKeys`. Cleanups run in the order of the effects, so the focus that
  // the keys have moved is back before this one compares it.
  useEffect(restoreFocusAfterClick, [])

  // One timer serves all items, and each call replaces the pending one. Leaving an item for its
  // flyout schedules closing, but entering the flyout within 150 ms calls `open`, which cancels
  // that. Without an id, the submenu closes.
  const switchSoon = (id?: string) => {
    clearTimeout(hoverTimer.current)
    hoverTimer.current = setTimeout(() => setSubmenuId(id), hoverDelay)
  }
  const open = (id: string) => {
    clearTimeout(hoverTimer.current)
    setSubmenuId(id)
  }
  // On its way into an open submenu, the pointer crosses other items: these open once it rests.
  const hover = (id: string) => (submenuId === undefined || submenuId === id ? open(id) : switchSoon(id))

  // The focus returns before the action runs, so the action finds the editor focused and can still
  // move the focus elsewhere.
  const choose = (item: ContextMenuItem) => {
    if (item.disabled) return
    setSubmenuId(undefined)
    restoreFocus()
    onAction(item.id)
  }

  // Undefined if new `items` no longer contain the open one. The narrow layout then shows the
  // whole list again.
  const openItem = items.find(({ id }) => id === submenuId)
  return (
    <div
      ref={rootRef}
      role="menu"
      aria-label={header}
      tabIndex={-1}
      onContextMenu={(event) => event.preventDefault()}
      style={{ position: 'fixed', left: point.x, top: point.y, zIndex: 100 }}
      className={clsx(
        'ui-panel w-48 origin-top-left animate-menu-in select-none p-[5px]',
        'max-h-[calc(100dvh-16px)] overflow-y-auto overscroll-contain',
      )}
    >
      {header && (
        <div className="-mx-[5px] mb-[5px] truncate border-line border-b px-3.5 pt-1 pb-2 font-medium text-tertiary text-xs">
          {header}
        </div>
      )}
      {isNarrow && openItem ? (
        <>
          <button
            type="button"
            role="menuitem"
            tabIndex={-1}
            onMouseDown={onPress(() => setSubmenuId(undefined))}
            onClick={onKeyboardClick(() => setSubmenuId(undefined))}
            className="ui-menu-item font-medium"
          >
            <ChevronLeft />
            <span className="min-w-0 flex-1 truncate">{openItem.label}</span>
          </button>
          <hr className="ui-separator" />
          {openItem.children?.map((child) => (
            <Entry key={child.id} item={child} onChoose={choose} />
          ))}
        </>
      ) : (
        items.map((item) => (
          <Fragment key={item.id}>
            {item.separator ? (
              <hr className="ui-separator" />
            ) : item.children ? (
              <Submenu
                item={item}
                open={submenuId === item.id}
                onOpen={() => open(item.id)}
                onHover={() => hover(item.id)}
                onLeave={() => switchSoon()}
                onChoose={choose}
                menuPoint={point}
              />
            ) : (
              <Entry item={item} onChoose={choose} />
            )}
          </Fragment>
        ))
      )}
      {hint && <p className="px-2.5 pt-1 pb-1.5 text-2xs text-tertiary">{hint}</p>}
    </div>
  )
}

interface EntryProps {
  item: ContextMenuItem
  small?: boolean
  onChoose(item: ContextMenuItem): void
}

/**
 * `aria-disabled` instead of `disabled` keeps the entry reachable by arrow keys and its mouse down
 * handled, so pressing it doesn't take the focus from an editor. `choose` ignores it afterwards.
 */
function Entry({ item, small = false, onChoose }: EntryProps) {
  return (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      aria-disabled={item.disabled || undefined}
      data-danger={(item.danger && !small) || undefined}
      onMouseDown={onPress(() => onChoose(item))}
      onClick={onKeyboardClick(() => onChoose(item))}
      className={clsx('ui-menu-item', small && 'text-sm')}
    >
      <EntryContent item={item} small={small} />
    </button>
  )
}

function EntryContent({ item, small = false }: { item: ContextMenuItem; small?: boolean }) {
  return (
    <>
      {item.icon && (
        <span className={clsx('grid shrink-0 place-items-center', small ? 'size-3.5' : 'size-4')}>{item.icon}</span>
      )}
      <span className="min-w-0 flex-1 truncate">{item.label}</span>
      {item.shortcut && <kbd className="ui-key">{item.shortcut}</kbd>}
    </>
  )
}

interface SubmenuProps {
  item: ContextMenuItem
  open: boolean
  /**
   * Not used in the calculation: a new value makes the flyout measure its item again after the
   * menu has moved.
   */
  menuPoint: { x: number; y: number }
  onOpen(): void
  onHover(): void
  onLeave(): void
  onChoose(item: ContextMenuItem): void
}

/**
 * Button and flyout have to share one parent element. The key handler goes through it to find the
 * first child on ArrowRight, and the button on ArrowLeft. Pressing the button just preserves the
 * focus; the click opens the submenu.
 */
function Submenu({ item, open, menuPoint, onOpen, onHover, onLeave, onChoose }: SubmenuProps) {
  const entryRef = useRef<HTMLDivElement>(null)
  const flyoutRef = useRef<HTMLDivElement>(null)
  const [position, setPosition] = useState({ x: 0, y: 0 })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the flyout moves with the menu
  useLayoutEffect(() => {
    if (!open) return
    const update = () => {
      const entry = entryRef.current?.getBoundingClientRect()
      const flyout = flyoutRef.current
      if (!entry || !flyout) return
      const next = placeFlyout(entry, { width: flyout.offsetWidth, height: flyout.offsetHeight }, viewport())
      // Returning the old object avoids a render for each scroll event that changes nothing.
      setPosition((before) => (before.x === next.x && before.y === next.y ? before : next))
    }
    // Runs in a layout effect, so the flyout isn't painted at its previous position first.
    update()
    // One signal removes both listeners. The one for scrolling needs `capture`, because scroll
    // events of an element don't bubble up to the document.
    const abortController = new AbortController()
    const { signal } = abortController
    window.addEventListener('resize', update, { signal })
    // The flyout follows its item while the menu scrolls.
    document.addEventListener('scroll', update, { capture: true, signal })
    return () => abortController.abort()
  }, [open, menuPoint])

  // Touch screens send simulated mouse events, which must not count as hovering. Below 640px the
  // submenu replaces the list, so it opens by click alone. Without `matchMedia`, the result is
  // undefined and hovering is off.
  const canHover = () => window.matchMedia?.('(min-width: 640px) and (hover: hover)').matches
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same as hovering
    <div
      ref={entryRef}
      onMouseMove={() => !item.disabled && canHover() && onHover()}
      onMouseLeave={() => canHover() && onLeave()}
    >
      <button
        type="button"
        role="menuitem"
        tabIndex={-1}
        aria-haspopup="menu"
        aria-expanded={open}
        aria-disabled={item.disabled || undefined}
        onMouseDown={onPress(() => {})}
        onClick={() => !item.disabled && onOpen()}
        className="ui-menu-item"
      >
        <EntryContent item={item} />
        <ChevronRight className="size-3.5 text-faint" />
      </button>
      {open && (
        <div
          ref={flyoutRef}
          role="menu"
          aria-label={item.label}
          tabIndex={-1}
          onMouseEnter={onHover}
          onMouseLeave={onLeave}
          // Positioned in the window, since the scrolling menu would clip it.
          style={{ left: position.x, top: position.y, zIndex: 101 }}
          className="ui-panel fixed max-h-[calc(100dvh-16px)] w-max min-w-40 max-w-72 overflow-y-auto overscroll-contain p-[5px] max-sm:hidden"
        >
          {item.children?.map((child) => (
            <Entry key={child.id} item={child} small onChoose={onChoose} />
          ))}
        </div>
      )}
    </div>
  )
}

/** Items act on mouse down and don't take the focus, so that an editor keeps its selection. */
function onPress(act: () => void): (event: ReactMouseEvent) => void {
  return (event: ReactMouseEvent) => {
    // Prevents the browser from focusing the button.
    event.preventDefault()
    // React events pass through portals, so this one would otherwise reach the handlers of the
    // component that renders the menu.
    event.stopPropagation()
    if (event.button === 0) act()
  }
}

/** Handles clicks by keyboard only, since mouse down has already acted. */
function onKeyboardClick(act: () => void): (event: ReactMouseEvent) => void {
  return (event: ReactMouseEvent) => {
    // `detail` counts clicks: 1 or more by mouse, 0 for Enter, Space and `click()`.
    if (event.detail === 0) act()
  }
}

/** Ignores the end of the long press that opened the menu, which would select an item. */
export function ignoreOpeningTouch(): () => void {
  function removeListeners(): void {
    window.removeEventListener('touchstart', removeListeners, true)
    window.removeEventListener('touchend', preventTap, true)
  }

  // Works once. Without the simulated mouse events that follow a tap, no entry sees a mouse down.
  function preventTap(event: TouchEvent): void {
    if (event.cancelable) event.preventDefault()
    removeListeners()
  }

  // A new touch means that the opening one is over, or that the menu was opened without touch.
  // Either way, the next `touchend` is a real tap.
  window.addEventListener('touchstart', removeListeners, true)
  window.addEventListener('touchend', preventTap, { capture: true, passive: false })
  return removeListeners
}

/** Restores the focus that was lost by the click that opened the menu. */
function restoreFocusAfterClick(): () => void {
  // Read when the menu mounts, so that the cleanup can tell whether the focus has moved since.
  const focusedAtOpen = document.activeElement
  const returnTarget = captureFocus()
  return () => {
    // The action may have removed the clicked element.
    if (document.activeElement !== focusedAtOpen) returnFocus(returnTarget)
    else if (returnTarget) focusAgain(returnTarget)
  }
}

/** Moves between items by arrow keys. The menu takes the focus on the first key and restores it when it closes. */
function useMenuKeys(
  rootRef: RefObject<HTMLDivElement | null>,
  submenuId: string | undefined,
  setSubmenuId: (id?: string) => void,
): () => void {
  // Reads the current value without being a dependency of the effect below. Otherwise each opened
  // submenu would rerun that effect, whose cleanup takes the focus out of the menu.
  const isSubmenuOpen = useEffectEvent(() => submenuId !== undefined)
  const previousFocus = useRef<Element | null>(null)
  // Clears the element after use, so the second call, when the menu closes after `choose`, does
  // not take the focus from where the action has put it.
  const restoreFocus = useCallback(() => {
    if (previousFocus.current instanceof HTMLElement) focusAgain(previousFocus.current)
    previousFocus.current = null
  }, [])

  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => {
      const root = rootRef.current
      if (!root || isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return
      // Null while the focus is still outside, for example in an editor. The keys then apply to
      // the main list.
      const focused = root.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null
      const list = focused?.closest<HTMLElement>('[role="menu"]') ?? root
      // Flyouts are nested in the menu's element, so their items have to be left out of the main
      // list.
      const entries = [...list.querySelectorAll<HTMLElement>('[role="menuitem"]')].filter(
        (entry) => entry.closest('[role="menu"]') === list,
      )
      const index = focused ? entries.indexOf(focused) : -1
      // Wraps around at both ends. With three entries, ArrowDown leads from 2 to (2 + 1) % 3 = 0,
      // and from -1, when nothing is focused, also to 0. ArrowUp leads from 0 or -1 to the last
      // entry. An empty list yields undefined for each key.
      const target = {
        ArrowDown: entries[(index + 1) % entries.length],
        ArrowUp: entries.at(index <= 0 ? -1 : index - 1),
        Home: entries[0],
        End: entries.at(-1),
      }[event.key]
      if (target) {
        // Remembered when entering from outside only: moving on between entries must not replace
        // it.
        if (!focused) previousFocus.current ??= document.activeElement
        target.focus()
      } else if (event.key === 'ArrowRight' && focused?.getAttribute('aria-haspopup')) {
        focused.click()
        // The flyout exists only after React has rendered the new state, so the focus waits for
        // the next frame. A disabled item opens nothing, and the focus stays.
        requestAnimationFrame(() =>
          focused.parentElement?.querySelector<HTMLElement>(':scope [role="menu"] [role="menuitem"]')?.focus(),
        )
      } else if (event.key === 'ArrowLeft' && list !== root && isSubmenuOpen()) {
        // Comes before closing: if the flyout were removed with the focus inside, the focus would
        // be lost.
        list.parentElement?.querySelector<HTMLElement>('[role="menuitem"]')?.focus()
        setSubmenuId(undefined)
      } else return
      // Reached for handled keys only. Others go on as usual, such as Enter, by which the browser
      // clicks the focused button.
      event.preventDefault()
      event.stopPropagation()
    }
    // Capturing on `window` comes before the handlers of a focused editor, which would otherwise
    // move its cursor by the same arrow keys.
    window.addEventListener('keydown', handleKeyDown, true)
    return () => {
      window.removeEventListener('keydown', handleKeyDown, true)
      restoreFocus()
    }
  }, [rootRef, setSubmenuId, restoreFocus])

  return restoreFocus
}

const viewport = () => ({ width: window.innerWidth, height: window.innerHeight })
