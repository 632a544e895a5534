/*
 * Renders a list of options of which one is current and one is highlighted, and reports the chosen
 * id to its parent. The typed text narrows the options, and the highlight is derived from what is
 * left. Focus stays on a single element, the text field if there is a filter and otherwise the
 * list, and that element handles the keys and names the highlighted option for assistive
 * technology.
 */
import clsx from 'clsx'
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { isComposing } from '@/lib/isComposing'
import { Input } from '@/ui/Input'

interface Choice<T extends string> {
  /**
   * Used as the React key, compared with `current` and searched by the filter, so it must be
   * unique in the list.
   */
  id: T
  label: ReactNode
}

interface ChoiceListProps<T extends string> {
  label: string
  choices: readonly Choice<T>[]
  current: T
  onChoose(id: T): void
  /** Adds a text field above the list that filters it and keeps the focus. */
  filter?: { placeholder: string; nothingFound: string }
}

/** A list in a popup of a code block, operated with the arrow keys and Enter. */
export function ChoiceList<T extends string>({ label, choices, current, onChoose, filter }: ChoiceListProps<T>) {
  const listId = useId()
  const list = useRef<HTMLDivElement>(null)
  const [text, setText] = useState('')
  const query = text.trim().toLowerCase()
  // Searches the ids, not the labels, which may be elements rather than text.
  const matches = choices.filter(({ id }) => id.toLowerCase().includes(query))
  // A position in `matches`, set by the arrow keys or the mouse; null means that the default below
  // applies.
  const [highlightedIndex, setHighlightedIndex] = useState<number | null>(null)
  // Without a chosen highlight, a query highlights the first match and an empty query the current
  // choice. The upper limit keeps a stale index inside a shorter list: 7 becomes 2 with three
  // matches. The result is -1 if nothing matches or the current choice isn't listed.
  const activeIndex = Math.min(
    highlightedIndex ?? (query ? 0 : matches.findIndex(({ id }) => id === current)),
    matches.length - 1,
  )

  useEffect(() => {
    // The options are the only children of the list, so their indexes agree. The optional call
    // allows for DOMs without `scrollIntoView`, such as jsdom.
    list.current?.children[activeIndex]?.scrollIntoView?.({ block: 'nearest' })
  }, [activeIndex])

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it.
    if (isComposing(event.nativeEvent) || matches.length === 0) return
    const last = matches.length - 1
    // The arrows wrap around: with four matches, down from 3 gives 0, and up from 0 or -1 gives 3.
    // With a filter, Home and End are left to the text field.
    const targets: Record<string, number> = {
      ArrowDown: activeIndex >= last ? 0 : activeIndex + 1,
      ArrowUp: activeIndex <= 0 ? last : activeIndex - 1,
      ...(!filter && { Home: 0, End: last }),
    }
    const target = targets[event.key]
    const chosen = matches[activeIndex]
    // The target may be 0, hence the comparison with undefined. Space chooses only without a
    // filter, where it can't be part of a query.
    if (target !== undefined) setHighlightedIndex(target)
    else if ((event.key === 'Enter' || (event.key === ' ' && !filter)) && chosen) onChoose(chosen.id)
    else return
    // Reached only for handled keys, so typing and Tab keep their normal effect.
    event.preventDefault()
  }

  const keyboardProps = {
    onKeyDown,
    'aria-activedescendant': matches[activeIndex] ? `${listId}-${activeIndex}` : undefined,
    'aria-label': label,
  }
  return (
    <>
      {filter && (
        <Input
          {...keyboardProps}
          autoFocus
          role="combobox"
          aria-expanded
          aria-controls={listId}
          value={text}
          placeholder={filter.placeholder}
          onChange={(event) => {
            setText(event.target.value)
            // The old index would point to an unrelated option once the matches change.
            setHighlightedIndex(null)
          }}
          className="code-block-popup-input"
        />
      )}
      <div
        {...(!filter && keyboardProps)}
        ref={list}
        id={listId}
        role="listbox"
        aria-label={label}
        tabIndex={filter ? -1 : 0}
        className="code-block-popup-list"
      >
        {matches.map(({ id, label: text }, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the list handles the keys
          <div
            key={id}
            id={`${listId}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={id === current}
            data-highlighted={index === activeIndex || undefined}
            onMouseMove={() => index !== activeIndex && setHighlightedIndex(index)}
            // Keeps the focus on the element that handles the keys.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChoose(id)}
            className={clsx('ui-menu-item code-block-popup-item', id === current && 'is-active')}
          >
            {text}
          </div>
        ))}
      </div>
      {matches.length === 0 && <p className="code-block-popup-empty">{filter?.nothingFound}</p>}
    </>
  )
}
