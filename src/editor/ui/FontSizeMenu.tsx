/*
 * Lets the user set the font size of the text from a preset, type a size of their own, or clear
 * it. The size in effect is read from the editor's textStyle attributes, so the button title, its
 * active state and the pressed preset follow the document; the only local state is the text of the
 * custom field. A choice runs as one command chain that first focuses the editor, and then the
 * panel closes.
 */
import { ALargeSmall, Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { FONT_SIZE_PRESETS } from '@/content/schema/textStyle'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useRichTextEditor } from '../editorContext'
import { PopoverCaption, ToolbarPopover } from './ToolbarPopover'
import { useEditorSelector } from './useEditorSelector'

/**
 * The custom field stops its mousedown from bubbling because the panel in ToolbarPopover cancels
 * the default of that event, and a click could then not focus the field.
 */
export function FontSizeMenu() {
  const { t } = useTranslation()
  const { editor } = useRichTextEditor()
  // A missing or empty size becomes null, which the button below takes as not active.
  const current = useEditorSelector((editor): string | null => editor.getAttributes('textStyle').fontSize || null)
  const [custom, setCustom] = useState('')
  return (
    <ToolbarPopover
      title={current ? t('editor.style.fontSizeCurrent', { value: current }) : t('editor.style.fontSize')}
      icon={<ALargeSmall />}
      active={current !== null}
      className="w-52"
    >
      {(close) => {
        // Shared by the Enter key and the check button. A blank field ends at the early return:
        // the panel stays open and the text is unchanged.
        const applyCustom = () => {
          const size = parseFontSize(custom)
          if (!size) return
          editor.chain().focus().setFontSize(size).run()
          // This state belongs to the menu and outlives the panel, so without the reset the old
          // text would be there at the next opening.
          setCustom('')
          close()
        }
        return (
          <>
            <PopoverCaption>{t('editor.style.presets')}</PopoverCaption>
            <div className="grid grid-cols-2 gap-1">
              {FONT_SIZE_PRESETS.map(({ name, value }) => (
                <button
                  key={name}
                  type="button"
                  aria-pressed={value === current}
                  onClick={() => {
                    editor.chain().focus().setFontSize(value).run()
                    close()
                  }}
                  className="ui-menu-item justify-between aria-pressed:bg-active aria-pressed:text-accent-strong"
                >
                  {t(`editor.style.${name}`)}
                  <span className="ui-key">{value}</span>
                </button>
              ))}
            </div>
            <label htmlFor="custom-font-size" className="ui-caption block px-1 pt-2.5 pb-1.5">
              {t('editor.style.customSize')}
            </label>
            <div className="flex items-center gap-1">
              <Input
                id="custom-font-size"
                value={custom}
                inputMode="numeric"
                autoComplete="off"
                placeholder={t('editor.style.customSizePlaceholder')}
                onMouseDown={(event) => event.stopPropagation()}
                onChange={(event) => setCustom(event.target.value)}
                onKeyDown={(event) => {
                  if (event.key !== 'Enter') return
                  event.preventDefault()
                  applyCustom()
                }}
                className="h-8"
              />
              <IconButton label={t('editor.style.apply')} size="md" onClick={applyCustom}>
                <Check />
              </IconButton>
            </div>
            <hr className="ui-separator" />
            <button
              type="button"
              onClick={() => {
                editor.chain().focus().unsetFontSize().run()
                close()
              }}
              className="ui-menu-item"
            >
              {t('editor.style.clearFontSize')}
            </button>
          </>
        )
      }}
    </ToolbarPopover>
  )
}

/** A number without a unit is in pixels. */
function parseFontSize(text: string): string {
  // "18" and " 18 " both give "18px", "1.5em" is returned as typed, and blank text gives an empty
  // string, which applyCustom takes as nothing to apply.
  const size = text.trim()
  return /^\d+(?:\.\d+)?$/.test(size) ? `${size}px` : size
}
