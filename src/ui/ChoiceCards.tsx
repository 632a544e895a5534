/*
 * Draws native radio buttons as cards, so that the browser provides arrow keys and grouping. The
 * selected card follows from `value`, which the owner updates in `onChange`.
 */
import clsx from 'clsx'
import { type ReactNode, useId } from 'react'

interface ChoiceCardsProps<T extends string> {
  label: string
  value: T
  /**
   * `NoInfer` leaves `value` as the source of `T`: a card with a value outside that type is a
   * compile error instead of widening it.
   */
  onChange(value: NoInfer<T>): void
  cards: readonly { value: NoInfer<T>; label: string; hint?: string; icon?: ReactNode; disabled?: boolean }[]
}

/** Radio buttons as a row of two or three cards. */
export function ChoiceCards<T extends string>({ label, value, onChange, cards }: ChoiceCardsProps<T>) {
  // Radio buttons with the same name exclude each other, so each instance needs its own.
  const name = useId()
  // The input is transparent rather than hidden, which keeps it focusable. Its label takes the
  // clicks and shows the focus outline.
  return (
    <fieldset>
      <legend className="pb-1.5 font-medium text-sm">{label}</legend>
      <div className={clsx('grid gap-2', cards.length === 3 ? 'grid-cols-3' : 'grid-cols-2')}>
        {cards.map((card) => (
          <label
            key={card.value}
            className={clsx(
              'relative flex cursor-pointer flex-col rounded-card border px-3 py-2 has-disabled:cursor-default has-disabled:opacity-50',
              'has-focus-visible:outline-2 has-focus-visible:outline-accent',
              card.value === value ? 'border-accent bg-active forced-colors:border-3' : 'border-line hover:bg-hover',
            )}
          >
            <input
              type="radio"
              name={name}
              checked={card.value === value}
              disabled={card.disabled}
              onChange={() => onChange(card.value)}
              className="pointer-events-none absolute opacity-0"
            />
            <span className="flex items-center gap-2 font-medium [&_svg]:size-4 [&_svg]:text-tertiary">
              {card.icon}
              {card.label}
            </span>
            {card.hint && <span className="text-sm text-tertiary">{card.hint}</span>}
          </label>
        ))}
      </div>
    </fieldset>
  )
}
