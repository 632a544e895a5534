import type { ComponentProps } from 'react'
import { createPortal } from 'react-dom'
import type { Place } from './bubblePlaces'
import { ToolbarRow } from './ToolbarButton'

interface FloatingBarProps extends ComponentProps<typeof ToolbarRow> {
  place: Place
  /** The width assumed for the position; the bar is centred in it. */
  room?: number
}

/** A small toolbar next to the selection. */
export function FloatingBar({ place: { top, left }, room, children, ...rest }: FloatingBarProps) {
  return createPortal(
    <div
      style={{ top, left, width: room }}
      className="pointer-events-none fixed z-50 flex max-w-[calc(100vw-16px)] justify-center"
    >
      <ToolbarRow
        {...rest}
        data-floating
        className="ui-panel pointer-events-auto flex max-w-full animate-fade-in items-center gap-px overflow-x-auto p-1 [scrollbar-width:none]"
      >
        {children}
      </ToolbarRow>
    </div>,
    document.body,
  )
}
