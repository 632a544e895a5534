import clsx from 'clsx'
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { isComposing } from '@/lib/isComposing'
import { Input } from '@/ui/Input'

interface Choice<T extends string> {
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
  const wanted = text.trim().toLowerCase()
  const found = choices.filter(({ id }) => id.toLowerCase().includes(wanted))
  const [moved, setMoved] = useState<number | null>(null)
  const active = Math.min(moved ?? (wanted ? 0 : found.findIndex(({ id }) => id === current)), found.length - 1)

  useEffect(() => {
    list.current?.children[active]?.scrollIntoView?.({ block: 'nearest' })
  }, [active])

  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent) || found.length === 0) return
    const last = found.length - 1
    const targets: Record<string, number> = {
      ArrowDown: active >= last ? 0 : active + 1,
      ArrowUp: active <= 0 ? last : active - 1,
      ...(!filter && { Home: 0, End: last }),
    }
    const target = targets[event.key]
    const chosen = found[active]
    if (target !== undefined) setMoved(target)
    else if ((event.key === 'Enter' || (event.key === ' ' && !filter)) && chosen) onChoose(chosen.id)
    else return
    event.preventDefault()
  }

  const keyboard = {
    onKeyDown,
    'aria-activedescendant': found[active] ? `${listId}-${active}` : undefined,
    'aria-label': label,
  }
  return (
    <>
      {filter && (
        <Input
          {...keyboard}
          autoFocus
          role="combobox"
          aria-expanded
          aria-controls={listId}
          value={text}
          placeholder={filter.placeholder}
          onChange={(event) => {
            setText(event.target.value)
            setMoved(null)
          }}
          className="code-block-popup-input"
        />
      )}
      <div
        {...(!filter && keyboard)}
        ref={list}
        id={listId}
        role="listbox"
        aria-label={label}
        tabIndex={filter ? -1 : 0}
        className="code-block-popup-list"
      >
        {found.map(({ id, label: text }, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the keys
          <div
            key={id}
            id={`${listId}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={id === current}
            data-highlighted={index === active || undefined}
            onMouseMove={() => index !== active && setMoved(index)}
            // Keeps the focus on the element that handles the keys.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onChoose(id)}
            className={clsx('ui-menu-item code-block-popup-item', id === current && 'is-active')}
          >
            {text}
          </div>
        ))}
      </div>
      {found.length === 0 && <p className="code-block-popup-empty">{filter?.nothingFound}</p>}
    </>
  )
}
