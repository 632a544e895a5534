import { Toolbar } from 'radix-ui'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '@/i18n'
import { IconButton } from '@/ui/IconButton'
import { useRichTextEditor } from '../editorContext'
import { useIsOffered } from '../guestWriting'
import { keepSelectedText } from '../keyboard/formattedSelection'
import type { ToolbarButtonEntry } from './toolbarEntry'
import { useEditorSelector } from './useEditorSelector'

/** `onMouseDown` handler of toolbars and panels: keeps focus and selection in the text, and a phone's keyboard open. */
export const keepSelection = (event: MouseEvent) => event.preventDefault()

interface ToolbarButtonProps extends Omit<ComponentProps<'button'>, 'title'> {
  title: string
  active?: boolean
  isLarge?: boolean
  danger?: boolean
  children: ReactNode
}

/** Button of the editor's toolbars. Must be used inside a `ToolbarRow`. */
export function ToolbarButton({ title, active, isLarge, disabled, danger, children, ...rest }: ToolbarButtonProps) {
  return (
    <Toolbar.Button asChild disabled={disabled}>
      <IconButton {...rest} label={title} size={isLarge ? 'lg' : 'sm'} pressed={active} danger={danger}>
        {children}
      </IconButton>
    </Toolbar.Button>
  )
}

/** Button of a toolbar entry. It renders again only when its own state changes. */
export function EntryButton({
  entry: { name, labelKey, icon: Icon, run, isActive, isEnabled, danger },
  ...rest
}: { entry: ToolbarButtonEntry } & Partial<ToolbarButtonProps>) {
  const { t } = useTranslation()
  const { session: editorSession, isGuest } = useRichTextEditor()
  const active = useEditorSelector(isActive)
  const enabled = useEditorSelector(isEnabled) ?? true
  if (!useIsOffered(name, isGuest)) return null
  return (
    <ToolbarButton
      {...rest}
      title={t(labelKey ?? (`tiptap.${name}` as TextKey))}
      active={active}
      disabled={!enabled}
      danger={danger}
      onClick={() => run(editorSession)}
    >
      <Icon />
    </ToolbarButton>
  )
}

/** A row of buttons with one tab stop: arrow keys move between the buttons, Escape returns to the text. */
export function ToolbarRow({ label, ...rest }: { label: string } & ComponentProps<typeof Toolbar.Root>) {
  const { editor } = useRichTextEditor()
  return (
    <Toolbar.Root
      {...rest}
      aria-label={label}
      data-editor-bar
      onMouseDown={keepSelection}
      onMouseUp={keepSelection} // on Linux, the middle button would paste into the text
      onClick={() => keepSelectedText(editor.view)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented) return
        event.preventDefault()
        editor.view.focus()
      }}
    />
  )
}

export function ToolbarDivider() {
  return <i aria-hidden className="mx-[5px] h-[18px] w-px flex-none bg-line" />
}
