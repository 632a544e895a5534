import type { ComponentProps } from 'react'
import { createPortal } from 'react-dom'
import type { Point } from './bubblePositions'
import { ToolbarRow } from './ToolbarButton'

interface FloatingBarProps extends ComponentProps<typeof ToolbarRow> {
  position: Point
  /** The width assumed for the position; the bar is centred in it. */
  assumedWidth?: number
}

/** A small toolbar next to the selection. */
export function FloatingBar({ position: { top, left }, assumedWidth, children, ...rest }: FloatingBarProps) {
  return createPortal(
    <div
      style={{ top, left, width: assumedWidth }}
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
