/*
 * Builds dropdown menus from Radix primitives, with shared styling for the panel, its rows and its
 * submenus. `Menu` hands its remaining props to `usePanel` and spreads the result over Radix's
 * `Root` and `Content`, so open state, placement and the return of focus are decided there. The
 * rows hold no state of their own: a caller's props go straight to Radix, which tells `CheckMark`
 * through context whether to show.
 */
import clsx from 'clsx'
import { Check, ChevronRight } from 'lucide-react'
import { DropdownMenu as Radix } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { swallowTapOutside } from '../tapOutside'
import { type PanelProps, usePanel } from './usePanel'

/** `children`: `MenuItem`, `MenuCheckItem`, `MenuRadioGroup`, `MenuSub`, `MenuLabel`, `MenuSeparator`. */
export type MenuProps = PanelProps

/**
 * Shared by the menu and its submenus. Radix sets the height variable on each panel to the room
 * left in the window, so a long menu stays within it.
 */
const panel = 'ui-panel ui-menu z-popover max-h-(--radix-dropdown-menu-content-available-height) animate-menu-in'

export function Menu({ trigger, children, className, ...rest }: MenuProps) {
  const { root, content } = usePanel(rest)
  return (
    <Radix.Root {...root}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content {...content} onPointerDownOutside={swallowTapOutside} className={clsx(panel, className)}>
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}

interface MenuItemProps extends ComponentProps<typeof Radix.Item> {
  icon?: ReactNode
  /** Display text, for example from `getShortcutLabel`. */
  shortcut?: string
  danger?: boolean
}

/**
 * `rest` is spread first, so the attributes set here win over it. A `danger` of false becomes
 * undefined because React would render `data-danger="false"`, which a selector for the bare
 * attribute still matches.
 */
export function MenuItem({ icon, shortcut, danger, className, children, ...rest }: MenuItemProps) {
  return (
    <Radix.Item {...rest} data-danger={danger || undefined} className={clsx('ui-menu-item', className)}>
      {icon}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {shortcut && <kbd className="ui-key">{shortcut}</kbd>}
    </Radix.Item>
  )
}

interface MenuCheckItemProps extends ComponentProps<typeof Radix.CheckboxItem> {
  icon?: ReactNode
}

export function MenuCheckItem({ icon, className, children, ...rest }: MenuCheckItemProps) {
  return (
    <Radix.CheckboxItem {...rest} className={clsx('ui-menu-item', className)}>
      {icon}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      <CheckMark />
    </Radix.CheckboxItem>
  )
}

export function MenuRadioGroup(props: ComponentProps<typeof Radix.RadioGroup>) {
  return <Radix.RadioGroup {...props} />
}

interface MenuRadioItemProps extends ComponentProps<typeof Radix.RadioItem> {
  icon?: ReactNode
}

/**
 * Needs a `MenuRadioGroup` around it: Radix compares the item's `value` with that of the group to
 * decide whether it is checked.
 */
export function MenuRadioItem({ icon, className, children, ...rest }: MenuRadioItemProps) {
  return (
    <Radix.RadioItem {...rest} className={clsx('ui-menu-item', className)}>
      {icon}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      <CheckMark />
    </Radix.RadioItem>
  )
}

/**
 * Doesn't go through `usePanel`: Radix keeps the open state of a submenu, and only the outer menu
 * restores the focus.
 */
export function MenuSub({ icon, label, children }: { icon?: ReactNode; label: ReactNode; children: ReactNode }) {
  return (
    <Radix.Sub>
      <Radix.SubTrigger className="ui-menu-item">
        {icon}
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <ChevronRight className="size-3.5 text-faint" />
      </Radix.SubTrigger>
      <Radix.Portal>
        <Radix.SubContent sideOffset={4} alignOffset={-6} collisionPadding={8} className={panel}>
          {children}
        </Radix.SubContent>
      </Radix.Portal>
    </Radix.Sub>
  )
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <Radix.Label className="ui-caption truncate px-2.5 py-1.5">{children}</Radix.Label>
}

export function MenuSeparator() {
  return <Radix.Separator className="ui-separator" />
}

/**
 * The outer span keeps its size while Radix leaves out the indicator of an unchecked item, so
 * labels are cut off at the same width in both states.
 */
function CheckMark() {
  return (
    <span className="grid size-3.5 shrink-0 place-items-center">
      <Radix.ItemIndicator>
        <Check className="size-3.5 text-accent-strong" />
      </Radix.ItemIndicator>
    </span>
  )
}
