/*
 * A list of tabs with its panels, built on the Radix tabs. `Tabs` draws the list and puts its
 * children after it, and each `TabPanel` finds its tab by an equal `value` through the Radix
 * context, so it works only inside `Tabs`. The parent holds the active value: a click only reports
 * the new one, and the panel changes once the parent passes it back.
 */
import clsx from 'clsx'
import { Tabs as Radix } from 'radix-ui'
import type { ReactNode } from 'react'

interface TabsProps<T extends string> {
  value: T
  /**
   * The value comes from one of the `tabs`, which is why the cast from the plain string of Radix
   * holds.
   */
  onValueChange(value: T): void
  /**
   * The values must differ, as they are React keys and link the tabs to their panels.
   */
  tabs: readonly { value: T; label: ReactNode; icon?: ReactNode }[]
  /** Name for screen readers. */
  label: string
  /** 'vertical': left of the panels, as in settings. On phones always a row. */
  orientation?: 'horizontal' | 'vertical'
  /** One `TabPanel` per tab. */
  children: ReactNode
  /**
   * Goes to the element around both the list and the panels.
   */
  className?: string
}

export function Tabs<T extends string>({
  value,
  onValueChange,
  tabs,
  label,
  orientation = 'horizontal',
  children,
  className,
}: TabsProps<T>) {
  const isVertical = orientation === 'vertical'
  return (
    <Radix.Root
      value={value}
      onValueChange={(next) => onValueChange(next as T)}
      orientation={orientation}
      className={clsx('flex min-h-0 flex-col', isVertical && 'md:flex-row', className)}
    >
      <Radix.List
        aria-label={label}
        className={clsx(
          'flex shrink-0 gap-0.5 overflow-x-auto border-line border-b px-2 [scrollbar-width:none]',
          isVertical && 'md:w-48 md:flex-col md:overflow-y-auto md:border-r md:border-b-0 md:p-2',
        )}
      >
        {tabs.map((tab) => (
          <Radix.Trigger
            key={tab.value}
            value={tab.value}
            className={clsx(
              'relative flex h-9 shrink-0 items-center gap-2 whitespace-nowrap px-2.5 font-medium text-tertiary -outline-offset-2 hover:text-primary',
              'after:absolute after:inset-x-2 after:-bottom-px after:h-0.5 after:rounded-full data-[state=active]:text-primary data-[state=active]:after:bg-accent [&_svg]:size-[15px]',
              isVertical &&
                'md:h-8 md:rounded-button md:after:hidden md:hover:bg-hover md:data-[state=active]:bg-active md:data-[state=active]:text-accent-strong',
            )}
          >
            {tab.icon}
            {tab.label}
          </Radix.Trigger>
        ))}
      </Radix.List>
      {children}
    </Radix.Root>
  )
}

/**
 * Radix renders the children only while the tab is active, so state inside them is lost on a
 * switch unless it is kept further up.
 */
export function TabPanel({ value, children, className }: { value: string; children: ReactNode; className?: string }) {
  return (
    <Radix.Content value={value} className={clsx('min-h-0 min-w-0 flex-1 -outline-offset-2', className)}>
      {children}
    </Radix.Content>
  )
}
