/*
 * Shows the commands that match the typed query in a list beside the cursor, and runs the chosen
 * one. The query and position come from the editor through `state`; only the highlight is kept
 * here. Keys are caught on the editor's element, as it keeps the focus, and lead to the same
 * `choose` as a click.
 */
import type { EditorView } from '@codemirror/view'
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { isComposing } from '@/lib/isComposing'
import { getVisibleHeight } from '@/platform/visibleHeight'
import { useLayer } from '@/ui/layers'
import { useActiveDescendant } from '@/ui/useActiveDescendant'
import { filterSlashItems, type MarkdownSlashItem } from './slashItems'
import type { SlashQueryState } from './slashQuery'
import '@/editor/texts'

interface MarkdownSlashMenuProps {
  state: SlashQueryState
  items: readonly MarkdownSlashItem[]
  view: EditorView
  onClose(): void
}

const gap = 6
const maxHeight = 288

/** The menu shown while a slash command is typed. The editor keeps the focus, and typing filters the list. */
export function MarkdownSlashMenu({ state, items, view, onClose }: MarkdownSlashMenuProps) {
  const { query, from, coords } = state
  // Holds the query it was set for. Once the query changes, the index counts as 0 in the same
  // render, so it can't point past a shorter list.
  const [highlight, setHighlight] = useState({ query, index: 0 })
  const index = highlight.query === query ? highlight.index : 0
  const highlightedButton = useRef<HTMLButtonElement>(null)
  const shown = filterSlashItems(items, query)

  const choose = (item: MarkdownSlashItem | undefined) => {
    try {
      // Removes the typed command first, so that the item works on the text without it. With
      // `from` 10 and the query "tab", 10 to 14 goes: one sign and three letters.
      view.dispatch({ changes: { from, to: from + 1 + query.length }, userEvent: 'delete' })
      item?.run(view)
    } finally {
      // Closes the menu even if the command throws.
      onClose()
    }
  }

  const isShown = coords !== null && shown.length > 0
  useLayer(isShown, onClose)
  const listId = useId()
  const optionId = (index: number) => `${listId}-${index}`
  // No option is in the page while the menu is hidden, so there is no ID to point to.
  useActiveDescendant(listId, isShown ? optionId(index) : undefined)

  // Sees the values of the latest render, so the listener below needn't be replaced at each key.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (isComposing(event) || view.composing) {
      // Enter only ends the composition of the input method here.
      if (event.key === 'Enter') event.stopPropagation()
      return
    }
    const keys: Record<string, () => void> = {
      ArrowDown: () => setHighlight({ query, index: (index + 1) % shown.length }),
      // Adding the length keeps the number from going below 0: in a list of 5, up from 0 gives 4.
      ArrowUp: () => setHighlight({ query, index: (index + shown.length - 1) % shown.length }),
      Enter: () => choose(shown[index]),
      Tab: () => choose(shown[index]),
    }
    // With no matches, all keys stay with the editor.
    const run = shown.length > 0 ? keys[event.key] : undefined
    if (!run) return
    // Both are needed: otherwise the browser or the editor would also act on the key, and Enter
    // would break the line.
    event.preventDefault()
    event.stopPropagation()
    run()
  })

  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleKey(event)
    // In the capture phase, to come before the handlers of the text inside. Removal needs the same
    // `true`.
    view.dom.addEventListener('keydown', listener, true)
    return () => view.dom.removeEventListener('keydown', listener, true)
  }, [view])

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the highlighted row
  useEffect(() => {
    highlightedButton.current?.scrollIntoView({ block: 'nearest' })
  }, [index, query])

  // Stands after the hooks, which React must call in the same order in every render.
  if (!coords || shown.length === 0) return null
  // 44 pixels for each row, as `h-11` sets, and 10 for the frame. Six rows take 274; seven would
  // take 318 and are limited to 288.
  const height = Math.min(maxHeight, shown.length * 44 + 10)
  const below = getVisibleHeight() - coords.bottom - gap - 8
  const above = coords.top - gap - 8
  // Opens below if the list fits or there is at least as much room as above. With 66 below, 486
  // above and a height of 142, it opens above.
  const isBelow = height <= below || below >= above
  const availableHeight = isBelow ? below : above
  return createPortal(
    <div
      id={listId}
      role="listbox"
      aria-label={t('tiptap.insertMenu')}
      onMouseDown={(event) => event.preventDefault()}
      style={{
        top: isBelow ? coords.bottom + gap : coords.top - gap - Math.min(height, availableHeight),
        left: clamp(coords.left, 8, window.innerWidth - 296),
        maxHeight: Math.min(maxHeight, availableHeight),
      }}
      className="ui-panel ui-menu fixed z-popover w-72 animate-menu-in"
    >
      {shown.map((item, position) => (
        <button
          key={item.id}
          ref={position === index ? highlightedButton : undefined}
          id={optionId(position)}
          type="button"
          role="option"
          aria-selected={position === index}
          data-highlighted={position === index || undefined}
          onMouseMove={() => position !== index && setHighlight({ query, index: position })}
          onClick={() => choose(item)}
          className="ui-menu-item h-11 w-full text-left"
        >
          <item.icon className="size-4" />
          <span className="min-w-0 flex-1">
            <span className="block truncate">{item.label}</span>
            <span className="block truncate text-quaternary text-xs">{item.description}</span>
          </span>
          <span className="text-quaternary text-xs">{item.category}</span>
        </button>
      ))}
    </div>,
    document.body,
  )
}
