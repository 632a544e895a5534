import clsx from 'clsx'
import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react'
import { isSupportedDay } from '@/lib/dateKeys'

interface DateInputProps
  extends Omit<ComponentProps<'input'>, 'type' | 'value' | 'defaultValue' | 'onChange' | 'onBlur' | 'ref'> {
  type: 'date' | 'time' | 'datetime-local'
  value: string
  /** Receives '' while the input is incomplete, unless `ignoresIncomplete` is set. */
  onChange(value: string): void
  /** Reports only complete input, and shows `value` again on blur. For values that are saved at once. */
  ignoresIncomplete?: boolean
  /** `plain`: without the appearance of a form field. */
  look?: 'field' | 'plain'
}

/** Without them, browsers read six digits as the year, and a time that is typed right after it ends up there. */
const maxValues = { date: '9999-12-31', 'datetime-local': '9999-12-31T23:59', time: undefined }

/**
 * A date or time. The input is uncontrolled, because React would write the empty value of an incomplete date back into
 * it, and Firefox then clears all parts.
 */
export function DateInput({
  type,
  value,
  onChange,
  ignoresIncomplete = false,
  look = 'field',
  className,
  ...rest
}: DateInputProps) {
  const input = useRef<HTMLInputElement>(null)
  const [initialValue] = useState(value)
  /** The last value that was shown or reported. Another one comes from outside. */
  const lastValue = useRef(value)
  useLayoutEffect(() => {
    if (value === lastValue.current || !input.current) return
    lastValue.current = value
    input.current.value = value
  }, [value])
  const report = (next: string) => {
    lastValue.current = next
    onChange(next)
  }
  return (
    <input
      max={maxValues[type]}
      {...rest}
      type={type}
      ref={input}
      defaultValue={initialValue}
      onChange={({ target }) => {
        if (!ignoresIncomplete || isComplete(target)) report(target.value)
      }}
      onBlur={({ target }) => {
        if (!ignoresIncomplete) return
        // React doesn't report the removal of the last part, because the value was empty before.
        const isCleared = value !== '' && target.value === '' && isComplete(target)
        lastValue.current = value
        target.value = value
        if (isCleared) onChange('')
      }}
      className={clsx(
        look === 'field' && 'ui-field',
        // Safari shows the current date in an empty field, in a color between those of the text and the background.
        !value && 'supports-[-webkit-hyphens:none]:text-quaternary',
        !value && 'supports-[-webkit-hyphens:none]:[&::-webkit-datetime-edit]:text-faint',
        className,
      )}
    />
  )
}

/** true for an empty field, too. While a year is typed digit by digit, browsers report the year 2, then 20, then 202. */
function isComplete({ type, value, validity }: HTMLInputElement): boolean {
  if (value === '') return !validity.badInput
  return type === 'time' || isSupportedDay(value.slice(0, 10))
}
