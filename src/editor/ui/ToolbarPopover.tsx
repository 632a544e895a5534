/*
 * Joins a toolbar button and a Radix popover into one control whose content can close it. The open
 * state comes from the layer hook and is spread onto the popover's root. Two refs remember how the
 * panel was opened and whether it has had the focus; the focus handlers read them to decide
 * whether focus moves into the panel and whether it goes back to the text.
 */
import clsx from 'clsx'
import { ChevronDown } from 'lucide-react'
import { Popover } from 'radix-ui'
import { type ReactNode, useRef } from 'react'
import { useOpenLayer } from '@/ui/layers'
import { TapBackdrop } from '@/ui/TapBackdrop'
import { useRichTextEditor } from '../editorContext'
import { keepSelection, ToolbarButton } from './ToolbarButton'

interface ToolbarPopoverProps {
  title: string
  icon: ReactNode
  active?: boolean
  align?: 'start' | 'end'
  className?: string
  /**
   * Gets a function that closes the panel. Content that allows several choices in a row simply
   * doesn't call it.
   */
  children(close: () => void): ReactNode
}

/** A panel below a toolbar button. It takes the focus only if it was opened by keyboard. */
export function ToolbarPopover({ title, icon, active, align = 'start', className, children }: ToolbarPopoverProps) {
  const { editor } = useRichTextEditor()
  const layer = useOpenLayer()
  // Refs are enough here: only event handlers read the two values, and a change needs no new
  // rendering.
  const isOpenedByKeyboard = useRef(false)
  const hasHadFocus = useRef(false)
  return (
    <Popover.Root {...layer}>
      <Popover.Trigger
        asChild
        onClick={(event) => {
          // A click triggered by Enter or Space has a detail of 0, while one from a pointer counts
          // from 1.
          isOpenedByKeyboard.current = event.detail === 0
          // Forgets the focus of an earlier opening, which would otherwise send this one's focus
          // to the text on closing.
          hasHadFocus.current = false
        }}
      >
        <ToolbarButton title={title} active={active} className="w-auto! px-1">
          {icon}
          <ChevronDown className="-mr-0.5 size-2.5 opacity-70" />
        </ToolbarButton>
      </Popover.Trigger>
      <Popover.Portal>
        <TapBackdrop />
      </Popover.Portal>
      <Popover.Portal>
        <Popover.Content
          data-popover
          aria-label={title}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onMouseDown={keepSelection}
          onFocusCapture={() => {
            hasHadFocus.current = true
          }}
          onOpenAutoFocus={(event) => {
            // After a pointer click the panel must not take the focus, or the text would lose it
            // and a phone's keyboard would close.
            if (!isOpenedByKeyboard.current) event.preventDefault()
          }}
          onFocusOutside={(event) => {
            // Choosing a colour focuses the text; the panel stays open for the next choice.
            if (event.target instanceof Node && editor.view.dom.contains(event.target)) event.preventDefault()
          }}
          onCloseAutoFocus={(event) => {
            // Radix would focus the trigger. The text gets the focus instead, but only if the
            // panel has had it, and not when the editor was destroyed in the meantime.
            event.preventDefault()
            if (hasHadFocus.current && !editor.isDestroyed) editor.view.focus()
          }}
          className={clsx('ui-panel z-popover animate-menu-in p-2', className)}
        >
          {children(() => layer.onOpenChange(false))}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

export function PopoverCaption({ children }: { children: ReactNode }) {
  return <h3 className="ui-caption px-1 pt-0.5 pb-1.5">{children}</h3>
}
