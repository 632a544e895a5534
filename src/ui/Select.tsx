import clsx from 'clsx'
import { Check, ChevronDown } from 'lucide-react'
import { Select as Radix } from 'radix-ui'
import type { ReactNode } from 'react'
import { useOpenLayer } from './layers'

export interface SelectOption<Value extends string> {
  value: Value
  label: ReactNode
  disabled?: boolean
}

interface SelectProps<Value extends string> {
  value: Value
  onValueChange(value: Value): void
  options: readonly SelectOption<Value>[]
  'aria-label'?: string
  id?: string
  placeholder?: string
  disabled?: boolean
  className?: string
}

export function Select<Value extends string>({
  value,
  onValueChange,
  options,
  placeholder,
  disabled,
  className,
  ...rest
}: SelectProps<Value>) {
  return (
    <Radix.Root
      {...useOpenLayer()}
      value={mark(value)}
      onValueChange={(marked) => onValueChange(marked.slice(1) as Value)}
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
                value={mark(option.value)}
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

/** The primitive keeps the empty value for "nothing chosen", while our lists may well offer it. */
const mark = (value: string) => `=${value}`
