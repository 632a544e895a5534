/*
 * Draws the filtered commands in a panel on the body and handles its keys and outside presses with
 * listeners on the document, because the focus stays in the editor. Arrow keys and mouse share one
 * highlighted index, and Enter or a click passes that command to `onSelect`. The component changes
 * neither the text nor its own visibility: the parent does both in `onSelect` and `onClose`.
 */
import type { Editor } from '@tiptap/core'
import { Fragment, useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { getPageHeight, getVisibleHeight } from '@/platform/visibleHeight'
import { useLayer } from '@/ui/layers'
import { useActiveDescendant } from '@/ui/useActiveDescendant'
import type { SlashMenuPosition } from './slashCommands'
import { filterSlashItems, type SlashCommandItem } from './slashItems'
import '../texts'

interface SlashCommandMenuProps {
  editor: Editor
  items: readonly SlashCommandItem[]
  query: string
  position: SlashMenuPosition
  onSelect(item: SlashCommandItem): void
  onClose(): void
}

const maxHeight = 320

/** The command menu. The editor keeps the focus, and typing filters the list; arrow keys and Enter control the menu. */
export function SlashCommandMenu({ editor, items, query, position, onSelect, onClose }: SlashCommandMenuProps) {
  const { t } = useTranslation()
  // Stored with the query it belongs to. When the query changes from "h" to "he", the stored index
  // no longer counts and the first entry is highlighted in the same render, without an effect to
  // reset it.
  const [highlight, setHighlight] = useState({ query, index: 0 })
  const index = highlight.query === query ? highlight.index : 0
  const matches = filterSlashItems(items, query)
  const panel = useRef<HTMLDivElement>(null)
  const selected = useRef<HTMLButtonElement>(null)

  const listId = useId()
  const optionId = (index: number) => `${listId}-${index}`
  // Without matches, `matches[index]` is undefined, so no option is announced as active.
  useActiveDescendant(listId, matches[index] && optionId(index))
  useLayer(true, onClose)
  // An effect event sees the matches and the index of the latest render, although the listener
  // below is added only once.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (isComposing(event) || editor.view.composing) {
      // Enter that ends an IME composition must not choose a command.
      if (event.key === 'Enter') event.stopPropagation()
      // The key isn't cancelled, so the input method can still use it.
      return
    }
    const move = (step: number) => {
      // Adding the length keeps the remainder from being negative: with 3 matches, ArrowUp at 0
      // gives (0 - 1 + 3) % 3 = 2. An empty list would give NaN.
      if (matches.length > 0) setHighlight({ query, index: (index + step + matches.length) % matches.length })
    }
    const keys: Record<string, () => void> = {
      ArrowDown: () => move(1),
      ArrowUp: () => move(-1),
      // Without a match nothing is chosen, but the key is still consumed below, so the editor
      // doesn't start a new line.
      Enter: () => matches[index] && onSelect(matches[index]),
    }
    const run = keys[event.key]
    // Other keys, such as letters, go on to the editor, where they change the query.
    if (!run) return
    event.preventDefault()
    // Otherwise the editor would also move the caret or split the paragraph.
    event.stopPropagation()
    run()
  })

  const handlePress = useEffectEvent(({ target }: PointerEvent) => {
    if (!(target instanceof Node) || !panel.current?.contains(target)) onClose()
  })

  useEffect(() => {
    const onKey = (event: KeyboardEvent) => handleKey(event)
    const onPress = (event: PointerEvent) => handlePress(event)
    // Registered for the capture phase, to get the key before the editor's own handlers on its
    // element.
    document.addEventListener('keydown', onKey, true)
    document.addEventListener('pointerdown', onPress, true)
    return () => {
      document.removeEventListener('keydown', onKey, true)
      document.removeEventListener('pointerdown', onPress, true)
    }
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls when another entry is selected
  useEffect(() => {
    // `nearest` scrolls only if the entry isn't fully visible. The call is optional because some
    // DOMs without layout, such as jsdom, lack the method.
    selected.current?.scrollIntoView?.({ block: 'nearest' })
  }, [index, query])

  const { top, left, bottom } = position
  // Space from the anchored edge to the opposite edge of the window, less 8 pixels. If 700 pixels
  // are visible and `top` is 500, the menu gets at most 192 and scrolls.
  const freeHeight = (bottom === undefined ? getVisibleHeight() - top : getPageHeight() - bottom) - 8
  return createPortal(
    <div
      ref={panel}
      id={listId}
      role="listbox"
      aria-label={t('tiptap.insertMenu')}
      style={{
        left,
        ...(bottom === undefined ? { top } : { bottom }),
        maxHeight: Math.min(maxHeight, freeHeight),
      }}
      className="ui-panel ui-menu fixed z-popover w-[280px] animate-menu-in"
    >
      {matches.length === 0 && <p className="px-2.5 py-2 text-tertiary">{t('editor.slashNoMatch')}</p>}
      {matches.map((item, position) => (
        <Fragment key={item.id}>
          {item.category !== matches[position - 1]?.category && (
            <h3 className="ui-caption px-2 pt-2 pb-1 first:pt-1">{item.category}</h3>
          )}
          <button
            ref={position === index ? selected : undefined}
            id={optionId(position)}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={position === index}
            onMouseDown={(event) => event.preventDefault()}
            onMouseMove={() => position !== index && setHighlight({ query, index: position })}
            onClick={() => onSelect(item)}
            className="ui-menu-item py-1! hover:bg-transparent aria-selected:bg-active! aria-selected:text-primary"
          >
            <span className="grid size-7 flex-none place-items-center rounded-button border bg-bg">
              <item.icon className="size-4" />
            </span>
            <span className="min-w-0 flex-1 leading-tight">
              <span className="block truncate">{item.label}</span>
              <span className="block truncate text-quaternary text-xs">{item.description}</span>
            </span>
          </button>
        </Fragment>
      ))}
    </div>,
    document.body,
  )
}
