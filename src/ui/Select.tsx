/*
 * A dropdown for one of several string values, built on the Radix select. Each value gets a `=` in
 * front on its way into Radix and loses it on the way out, so callers only see their own values.
 * The parent holds the selection and has to pass the new value back after `onValueChange`.
 */
import clsx from 'clsx'
import { Check, ChevronDown } from 'lucide-react'
import { Select as Radix } from 'radix-ui'
import type { ReactNode } from 'react'
import { useOpenLayer } from './layers'

export interface SelectOption<T extends string> {
  /**
   * Must be unique, as it is also the React key. It may be empty: '' goes to Radix as '=', and
   * `slice(1)` turns that back into ''.
   */
  value: T
  label: ReactNode
  disabled?: boolean
}

interface SelectProps<T extends string> {
  /**
   * If no option has this value, Radix gets '' and shows the placeholder.
   */
  value: T
  onValueChange(value: T): void
  options: readonly SelectOption<T>[]
  'aria-label'?: string
  id?: string
  placeholder?: string
  disabled?: boolean
  /**
   * Goes to the closed field, not to the list that opens.
   */
  className?: string
}

/**
 * `rest` carries `id` and `aria-label` to the trigger, so that a label can refer to the button.
 */
export function Select<T extends string>({
  value,
  onValueChange,
  options,
  placeholder,
  disabled,
  className,
  ...rest
}: SelectProps<T>) {
  return (
    <Radix.Root
      {...useOpenLayer()}
      value={options.some((option) => option.value === value) ? toRadixValue(value) : ''}
      onValueChange={(radixValue) => onValueChange(radixValue.slice(1) as T)}
      disabled={disabled}
    >
      <Radix.Trigger {...rest} className={clsx('ui-field items-center gap-2 text-left', className)}>
        <span className="min-w-0 flex-1 truncate">
          <Radix.Value placeholder={placeholder} />
        </span>
        <Radix.Icon asChild>
          <ChevronDown className="size-3.5 text-faint" />
        </Radix.Icon>
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          className="ui-panel z-popover max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) animate-menu-in overflow-hidden"
        >
          <Radix.Viewport className="ui-menu min-w-0 max-w-none">
            {options.map((option) => (
              <Radix.Item
                key={option.value}
                value={toRadixValue(option.value)}
                disabled={option.disabled}
                className="ui-menu-item pr-8"
              >
                <Radix.ItemText>{option.label}</Radix.ItemText>
                <Radix.ItemIndicator className="absolute right-2 text-accent-strong">
                  <Check className="size-3.5" />
                </Radix.ItemIndicator>
              </Radix.Item>
            ))}
          </Radix.Viewport>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

/** Radix reserves the empty value for "nothing selected", but our options may have it. */
const toRadixValue = (value: string) => `=${value}`
