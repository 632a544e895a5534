/*
 * Shows a floating panel in which an emoji is found by tab or by search and then chosen with the
 * mouse or the keyboard. The list comes from the search matches, the open category or the recent
 * emojis, and feeds both the grid and the placement of the panel, which is measured again when the
 * list changes. A choice is stored among the recent emojis, reported to the owner, and then closes
 * the picker. The search field starts with the focus; ArrowDown leads from there into the grid,
 * which handles the other arrow keys itself.
 */
import clsx from 'clsx'
import { Clock, Search, X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import {
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  useContext,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { isComposing } from '@/lib/isComposing'
import { getShortcutKey } from '@/lib/shortcutKey'
import {
  type EmojiCategory,
  emojiCategories,
  loadRecentEmojis,
  pushRecentEmoji,
  saveRecentEmojis,
  searchEmojis,
} from './emojis'
import { IconButton } from './IconButton'
import { InsideDialog } from './insideDialog'
import { useLayer } from './layers'
import { useReturnFocus } from './returnFocus'
import { TapBackdrop } from './TapBackdrop'
import { Tooltip } from './Tooltip'
import './texts'

interface EmojiPickerProps {
  /**
   * Highlighted in the grid, which also puts its first tab stop there.
   */
  currentIcon: string
  /** Preferred position of the top left corner, in window pixels. */
  position: { top: number; left: number }
  /** The picker is part of a form that is saved later: hides the hint that a choice is saved at once. */
  inForm?: boolean
  /**
   * Called before `onClose`, so the owner still has the picker mounted when the choice arrives.
   */
  onSelect(emoji: string): void
  onClose(): void
}

/**
 * 'recent' is not the id of a category. Looking it up finds nothing, which is how the list falls
 * back to the recent emojis.
 */
type Tab = 'recent' | EmojiCategory['id']

/**
 * Sets the style of the panel and its limit at the right edge, so both must use the same number.
 * In narrow windows the max-width class makes the panel smaller.
 */
const width = 352
/**
 * The upper limit of the height, and the assumed height as long as the panel can't be measured.
 */
const fullHeight = 460
/**
 * The max-width class of the panel repeats this distance for both sides, as 16px.
 */
const margin = 8
/**
 * Must match `grid-cols-8` in the grid, or ArrowUp and ArrowDown would land in another column.
 */
const columns = 8

/** Lets the user choose an emoji. The owner stores the choice and unmounts the picker on `onClose`. */
export function EmojiPicker({ currentIcon, position, inForm = false, onSelect, onClose }: EmojiPickerProps) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  // Read once when the picker mounts. The list keeps its order while the picker is open, and
  // `choose` builds the new list from it.
  const [recents] = useState(loadRecentEmojis)
  // Without recent emojis their tab is disabled, so the picker starts with a category instead.
  const [tab, setTab] = useState<Tab>(recents.length > 0 ? 'recent' : 'smileys')
  const panel = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const returnFocus = useReturnFocus(true)
  // `onEscapeKeyDown` below keeps Radix from closing on Escape, so `onClose` is handed to the
  // layer here.
  useLayer(true, onClose)

  // The results may lag behind fast typing, so that the field stays responsive. Code that needs
  // the current text must use `query`.
  const searchText = useDeferredValue(query.trim())
  // undefined means that there is no search, while an empty array means that nothing was found.
  // The memo also matters for the placement: its effect depends on the array and sets state, so a
  // new array in each render would make it run again and again.
  const matches = useMemo(
    () => (searchText ? searchEmojis(searchText).map(({ emoji }) => emoji) : undefined),
    [searchText],
  )
  const category = emojiCategories.find(({ id }) => id === tab)
  // `??` keeps an empty search result, so the grid can say that nothing was found. With `||`, the
  // open category would show up instead.
  const shownEmojis = matches ?? category?.emojis ?? recents
  const bounds = usePickerPosition(panel, position, shownEmojis)

  // Takes over Ctrl+F and Cmd+F while the picker is open. Listening in the capture phase on the
  // window lets it act before handlers on the elements below, and `preventDefault` keeps the
  // browser's own search closed.
  useEffect(() => {
    const focusSearch = (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || getShortcutKey(event) !== 'f') return
      event.preventDefault()
      event.stopPropagation()
      field.current?.select()
    }
    window.addEventListener('keydown', focusSearch, true)
    return () => window.removeEventListener('keydown', focusSearch, true)
  }, [])

  const choose = (emoji: string) => {
    // Must come before `onClose`, after which the owner unmounts the picker.
    saveRecentEmojis(pushRecentEmoji(recents, emoji))
    onSelect(emoji)
    onClose()
  }
  return (
    // Within a dialog, the picker must be modal, or the dialog would keep focus and scrolling.
    <Radix.Root open modal={useContext(InsideDialog)} onOpenChange={(open) => open || onClose()}>
      <Radix.Portal>
        <TapBackdrop className="z-picker" />
      </Radix.Portal>
      <Radix.Portal>
        <Radix.Content
          ref={panel}
          aria-describedby={undefined}
          data-swipe-blocker="emoji-picker"
          style={{ ...bounds, width }}
          className="ui-panel fixed z-picker flex max-w-[calc(100vw-16px)] origin-top-left animate-menu-in flex-col overflow-hidden"
          onOpenAutoFocus={(event) => {
            // Radix would otherwise choose the focused element itself, and focusing could scroll
            // the page.
            event.preventDefault()
            field.current?.focus({ preventScroll: true })
          }}
          onCloseAutoFocus={returnFocus}
          onEscapeKeyDown={(event) => event.preventDefault()}
          onFocusOutside={(event) => event.preventDefault()}
          // Stops the events, so that menus and panels around the picker don't close.
          onMouseDown={(event) => event.stopPropagation()}
          onTouchStart={(event) => event.stopPropagation()}
          onClick={(event) => event.stopPropagation()}
          onKeyDown={(event) => event.stopPropagation()}
        >
          <Radix.Title className="sr-only">{t('emojiPicker.title')}</Radix.Title>
          <div className="flex shrink-0 items-center gap-1 p-2 pb-1.5">
            <div className="relative min-w-0 flex-1">
              <Search className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-tertiary" />
              <input
                ref={field}
                type="text"
                autoComplete="off"
                spellCheck={false}
                value={query}
                aria-label={t('emojiPicker.search')}
                placeholder={t('emojiPicker.searchPlaceholder')}
                onChange={(event) => setQuery(event.target.value)}
                onKeyDown={(event) => {
                  // The Enter that confirms a composition, as in Japanese input, must not choose
                  // an emoji.
                  if (isComposing(event.nativeEvent)) return
                  // Searches again instead of using `matches`, which may still belong to the text
                  // before the last keystrokes. A blank query chooses nothing.
                  const first = event.key === 'Enter' && query.trim() && searchEmojis(query)[0]
                  if (first) {
                    event.preventDefault()
                    choose(first.emoji)
                  }
                  if (event.key !== 'ArrowDown') return
                  event.preventDefault()
                  // Finds the single tab stop of the grid. Without results there is none, and the
                  // focus stays in the field.
                  panel.current?.querySelector<HTMLElement>('[data-emoji][tabindex="0"]')?.focus()
                }}
                className="ui-field w-full px-8"
              />
              {query && (
                <IconButton
                  label={t('common.clear')}
                  title=""
                  onClick={() => {
                    // An empty query removes this button, so the focus has to move to the field,
                    // or it would be lost.
                    setQuery('')
                    field.current?.focus()
                  }}
                  className="absolute top-1/2 right-1 -translate-y-1/2"
                >
                  <X />
                </IconButton>
              )}
            </div>
            <IconButton label={t('common.close')} title="" size="md" onClick={onClose}>
              <X />
            </IconButton>
          </div>

          {!query.trim() && (
            <div className="flex shrink-0 gap-0.5 overflow-x-auto border-line border-b px-2 pb-1.5 [scrollbar-width:none]">
              <TabButton
                label={t('emojiPicker.recent')}
                active={tab === 'recent'}
                disabled={recents.length === 0}
                onClick={() => setTab('recent')}
              >
                <Clock className="size-4" />
              </TabButton>
              {emojiCategories.map(({ id, icon, labelKey, fallbackLabel }) => (
                <TabButton key={id} label={t(labelKey, fallbackLabel)} active={tab === id} onClick={() => setTab(id)}>
                  {icon}
                </TabButton>
              ))}
            </div>
          )}

          <div className="ui-caption flex shrink-0 justify-between px-3 pt-2 pb-1">
            <span>
              {matches
                ? t('emojiPicker.searchResults')
                : category
                  ? t(category.labelKey, category.fallbackLabel)
                  : t('emojiPicker.recent')}
            </span>
            <span>{shownEmojis.length}</span>
          </div>
          <EmojiGrid
            key={matches ? `?${searchText}` : tab}
            emojis={shownEmojis}
            currentIcon={currentIcon}
            onChoose={choose}
          />
          {!inForm && (
            <p className="shrink-0 border-line border-t px-3 py-2 text-tertiary text-xs">{t('emojiPicker.hint')}</p>
          )}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

interface TabButtonProps {
  label: string
  active: boolean
  disabled?: boolean
  onClick(): void
  children: ReactNode
}

function TabButton({ label, active, disabled, onClick, children }: TabButtonProps) {
  return (
    <Tooltip content={label}>
      <button
        type="button"
        aria-label={label}
        aria-pressed={active}
        disabled={disabled}
        onClick={onClick}
        className={clsx(
          'grid h-8 min-w-8 flex-1 place-items-center rounded-button text-lg disabled:opacity-50',
          active ? 'bg-active text-accent-strong' : 'text-tertiary hover:bg-hover',
        )}
      >
        {children}
      </button>
    </Tooltip>
  )
}

interface EmojiGridProps {
  emojis: readonly string[]
  currentIcon: string
  onChoose(emoji: string): void
}

/** A grid with a single tab stop. Arrow keys move within it. */
function EmojiGrid({ emojis, currentIcon, onChoose }: EmojiGridProps) {
  const { t } = useTranslation()
  // `indexOf` returns -1 if the current icon isn't in the list, which becomes 0, the first emoji.
  // The `key` set by the picker remounts the grid for another tab or search, so this starts afresh
  // each time.
  const [focusIndex, setFocusIndex] = useState(() => Math.max(0, emojis.indexOf(currentIcon)))

  const moveFocus = (event: ReactKeyboardEvent<HTMLElement>) => {
    const buttons = event.currentTarget.querySelectorAll<HTMLElement>('[data-emoji]')
    // From index 10, ArrowDown leads to 18 and ArrowUp to 2. Another ArrowUp gives -6, where there
    // is no button, so the focus stays.
    const target = {
      ArrowRight: focusIndex + 1,
      ArrowLeft: focusIndex - 1,
      ArrowDown: focusIndex + columns,
      ArrowUp: focusIndex - columns,
      Home: 0,
      End: emojis.length - 1,
    }[event.key]
    // Compares with undefined because Home gives 0, which is a valid target. Other keys, such as
    // Tab, keep their default.
    if (target === undefined) return
    event.preventDefault()
    // The index isn't set here: the `onFocus` of the button does that, for clicks and Tab as well.
    buttons[target]?.focus()
  }

  if (emojis.length === 0) {
    return (
      <div className="grid min-h-32 flex-1 place-content-center justify-items-center gap-2 p-6 text-tertiary">
        <span aria-hidden className="text-3xl">
          🔎
        </span>
        {t('emojiPicker.noResults')}
      </div>
    )
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside have the focus
    <div
      onKeyDown={moveFocus}
      className="grid min-h-0 flex-1 auto-rows-[40px] grid-cols-8 overflow-y-auto overscroll-contain px-2 pb-2"
    >
      {emojis.map((emoji, index) => (
        <button
          key={emoji}
          type="button"
          data-emoji
          title={emoji}
          aria-label={emoji}
          aria-pressed={emoji === currentIcon}
          tabIndex={index === Math.min(focusIndex, emojis.length - 1) ? 0 : -1}
          onFocus={() => setFocusIndex(index)}
          onClick={() => onChoose(emoji)}
          className={clsx(
            'grid place-items-center rounded-button text-2xl -outline-offset-2 [content-visibility:auto] hover:bg-hover',
            emoji === currentIcon && 'bg-active ring-1 ring-accent ring-inset',
          )}
        >
          {emoji}
        </button>
      ))}
    </div>
  )
}

/** Keeps the picker within the window when its content or the window changes. */
function usePickerPosition(
  panel: RefObject<HTMLElement | null>,
  { top, left }: EmojiPickerProps['position'],
  shownEmojis: readonly string[],
) {
  const [bounds, setBounds] = useState({ top, left, maxHeight: fullHeight })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the emojis determine the height
  useLayoutEffect(() => {
    // Reads the window size on each call, because the listener outlives a single resize.
    const update = () => {
      const view = { width: window.innerWidth, height: window.innerHeight }
      setBounds(placePicker({ top, left }, panel.current?.offsetHeight, view))
    }
    // Runs in a layout effect, so the corrected position is set before the browser paints.
    update()
    window.addEventListener('resize', update)
    return () => window.removeEventListener('resize', update)
  }, [panel, top, left, shownEmojis])

  return bounds
}

export function placePicker(
  requested: { top: number; left: number },
  renderedHeight: number | undefined,
  view: { width: number; height: number },
): { top: number; left: number; maxHeight: number } {
  // `||` also replaces a height of 0. In a window of 800 by 600, an unmeasured panel counts as 460
  // high. Requested at top 300 and left 700, it moves to top 132 (600 - 460 - 8) and left 440 (800
  // - 352 - 8).
  const height = renderedHeight || Math.min(fullHeight, view.height - 2 * margin)
  return {
    top: clamp(requested.top, margin, view.height - height - margin),
    left: clamp(requested.left, margin, view.width - width - margin),
    maxHeight: Math.min(fullHeight, Math.max(220, view.height - 2 * margin)),
  }
}
