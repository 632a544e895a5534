/*
 * A form field that shows a workspace's icon and opens an emoji picker below itself. The parent
 * holds the icon, while the field holds only the picker's position, which doubles as the open
 * state. The picker's code is imported separately from the field's.
 */
import { ChevronDown } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconText } from '@/ui/IconText'
import { lazyDialog } from '@/ui/lazyComponent'
import { DEFAULT_WORKSPACE_ICON } from './workspaceLabels'
import './texts'
import '@/ui/texts'

interface WorkspaceIconFieldProps {
  /**
   * May be empty. The default icon is then shown, but the parent's value stays empty until the
   * user picks one.
   */
  icon: string
  onChange(icon: string): void
  label?: string
  disabled?: boolean
}

const EmojiPicker = lazyDialog(async () => (await import('@/ui/EmojiPicker')).EmojiPicker)

export function WorkspaceIconField({ icon, onChange, label, disabled = false }: WorkspaceIconFieldProps) {
  const { t } = useTranslation()
  const labelId = useId()
  const button = useRef<HTMLButtonElement>(null)
  // null while the picker is closed.
  const [position, setPosition] = useState<{ top: number; left: number } | null>(null)
  const shownIcon = icon || DEFAULT_WORKSPACE_ICON
  const open = () => {
    const buttonRect = button.current?.getBoundingClientRect()
    // Measured when the button is clicked, in viewport coordinates. A button with its bottom at
    // 140 and its left edge at 24 puts the picker at top 148, left 24. The fixed position applies
    // only if the button isn't mounted.
    setPosition(buttonRect ? { top: buttonRect.bottom + 8, left: buttonRect.left } : { top: 80, left: 16 })
  }
  // The button has type "button", since inside a form it would otherwise submit on a click.
  return (
    <div className="flex flex-col gap-1">
      <span id={labelId} className="text-secondary">
        {label ?? t('workspaceManagement.fieldIcon')}
      </span>
      <button
        ref={button}
        type="button"
        disabled={disabled}
        aria-label={t('emojiPicker.title')}
        aria-describedby={labelId}
        aria-haspopup="dialog"
        aria-expanded={position !== null}
        onClick={open}
        className="ui-field items-center gap-2 text-left"
      >
        <span aria-hidden className="text-lg">
          <IconText text={shownIcon} />
        </span>
        <span className="min-w-0 flex-1 truncate text-tertiary">{t('emojiPicker.title')}</span>
        <ChevronDown className="size-3.5 text-faint" />
      </button>
      {position && (
        <>
          <span hidden data-emoji-picker-open />
          <EmojiPicker
            inForm
            currentIcon={shownIcon}
            position={position}
            onSelect={onChange}
            onClose={() => setPosition(null)}
          />
        </>
      )}
    </div>
  )
}
