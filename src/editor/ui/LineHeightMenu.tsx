/*
 * Sets or clears the line height from a toolbar popover. The height in effect is looked up in the
 * blocks around the selection through an editor selector, and it determines the button's title,
 * its active state and the pressed preset. A choice focuses the editor, runs one command and
 * closes the panel.
 */
import type { Editor } from '@tiptap/core'
import { UnfoldVertical } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useRichTextEditor } from '../editorContext'
import { lineHeightPresets, lineHeightTypes } from '../keyboard/lineHeight'
import { PopoverCaption, ToolbarPopover } from './ToolbarPopover'
import { findBlockAround, useEditorSelector } from './useEditorSelector'

export function LineHeightMenu() {
  const { t } = useTranslation()
  const { editor } = useRichTextEditor()
  const current = useEditorSelector(lineHeightOf)
  // Compares the stored text exactly. A height that equals no preset leaves all of them unpressed,
  // and the title shows the raw value instead of a preset's name.
  const preset = lineHeightPresets.find(({ value }) => value === current)
  return (
    <ToolbarPopover
      title={
        current
          ? t('editor.style.lineHeightCurrent', { value: preset ? t(`editor.style.${preset.name}`) : current })
          : t('editor.style.lineHeight')
      }
      icon={<UnfoldVertical />}
      active={current !== null}
      className="w-[180px]"
    >
      {(close) => (
        <>
          <PopoverCaption>{t('editor.style.lineHeight')}</PopoverCaption>
          {lineHeightPresets.map(({ name, value }) => (
            <button
              key={name}
              type="button"
              aria-pressed={value === current}
              onClick={() => {
                editor.chain().focus().setLineHeight(value).run()
                close()
              }}
              className="ui-menu-item justify-between aria-pressed:bg-active aria-pressed:text-accent-strong"
            >
              {t(`editor.style.${name}`)}
              <span className="ui-key tabular-nums">{Number(value).toFixed(1)}</span>
            </button>
          ))}
          <hr className="ui-separator" />
          <button
            type="button"
            onClick={() => {
              editor.chain().focus().unsetLineHeight().run()
              close()
            }}
            className="ui-menu-item"
          >
            {t('editor.style.clearLineHeight')}
          </button>
        </>
      )}
    </ToolbarPopover>
  )
}

/**
 * Tries the block types in the order of lineHeightTypes, which decides the result when nested
 * blocks have different heights. A block without a height doesn't end the search; null means that
 * none was found.
 */
function lineHeightOf({ state: { selection } }: Editor): string | null {
  for (const type of lineHeightTypes) {
    const lineHeight = findBlockAround(selection, type)?.attrs.lineHeight
    if (lineHeight) return lineHeight
  }
  return null
}
