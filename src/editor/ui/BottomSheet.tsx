import clsx from 'clsx'
import { type ComponentProps, useEffect } from 'react'
import { useRichTextEditor } from '../editorContext'
import { keepSelection } from './ToolbarButton'

/** Tools for the selection on phones. The text area ends above the sheet, so that the selection stays visible. */
export function BottomSheet({ className, ...rest }: ComponentProps<'div'>) {
  const { editor } = useRichTextEditor()
  useEffect(() => void editor.commands.scrollIntoView(), [editor])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press keeps the selection
    <div
      {...rest}
      data-editor-bar
      onMouseDown={keepSelection}
      className={clsx(
        'relative z-10 flex-none border-t bg-elevated-solid px-2 pt-1 pb-[calc(4px+var(--safe-area-bottom,0px))]',
        'shadow-[0_-8px_24px_-16px_var(--color-backdrop)]',
        className,
      )}
    />
  )
}
