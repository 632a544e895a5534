/*
 * Shows a toolbar popover that sets or clears the text colour and the highlight of the selection.
 * One tab state decides which of the two the palette, the colour input and the clear button act
 * on. The current colours are read from the editor and not stored here, so a click changes the
 * document and the menu follows from that.
 */
import { Baseline, Pipette } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { HIGHLIGHT_COLOR_PALETTE, TEXT_COLOR_PALETTE } from '@/content/schema/textStyle'
import { Button } from '@/ui/Button'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { useRichTextEditor } from '../editorContext'
import { ToolbarPopover } from './ToolbarPopover'
import { useEditorSelector } from './useEditorSelector'
import '../texts'

/**
 * The labels are the last part of translation keys under "editor.style". The default colour is
 * what the colour input shows while the current one isn't six hex digits after a "#".
 */
const tabs = [
  { id: 'fg', label: 'textTab', palette: TEXT_COLOR_PALETTE, defaultColor: '#ef4444' },
  { id: 'bg', label: 'backgroundTab', palette: HIGHLIGHT_COLOR_PALETTE, defaultColor: '#fef9c3' },
] as const

export function ColorMenu() {
  const { t } = useTranslation()
  const { editor } = useRichTextEditor()
  // An empty string means that no colour is set; the button counts as active if either of the two
  // is there.
  const fg = useEditorSelector((editor): string => editor.getAttributes('textStyle').color ?? '')
  const bg = useEditorSelector((editor): string => editor.getAttributes('highlight').color ?? '')
  const [tabId, setTabId] = useState<'fg' | 'bg'>('fg')
  const colorInput = useRef<HTMLInputElement>(null)
  const tab = tabs.find(({ id }) => id === tabId) ?? tabs[0]
  // Lower case, because the swatches are compared by exact string and the pattern for the colour
  // input accepts just a to f: "#EF4444" has to become "#ef4444" to match.
  const current = (tabId === 'fg' ? fg : bg).toLowerCase()

  const apply = (color: string) => {
    // Focus returns to the editor in the same chain, so typing can go on after a colour is picked.
    const chain = editor.chain().focus()
    if (tabId === 'fg') chain.setColor(color).run()
    else chain.setHighlight({ color }).run()
  }

  // Removes the colour of the open tab and leaves the other one as it is.
  const clear = () => {
    const chain = editor.chain().focus()
    if (tabId === 'fg') chain.unsetColor().run()
    else chain.unsetHighlight().run()
  }

  // Without a highlight the second part is empty, and trim removes the space left before it.
  const title =
    `${t('editor.style.colorCurrent', { value: fg })} ${bg && t('editor.style.backgroundCurrent', { value: bg })}`.trim()
  return (
    <ToolbarPopover
      title={fg || bg ? title : t('editor.style.color')}
      icon={
        <span className="relative">
          <Baseline />
          <i style={{ backgroundColor: fg }} className="absolute inset-x-0 -bottom-0.5 h-0.5 rounded-full" />
        </span>
      }
      active={!!(fg || bg)}
      className="w-56"
    >
      {() => (
        <>
          <SegmentedChoice
            look="raised"
            small
            value={tabId}
            options={tabs.map(({ id, label }) => ({ value: id, label: t(`editor.style.${label}`) }))}
            onChange={setTabId}
            className="mb-2"
          />
          <div className="grid grid-cols-6 justify-items-center gap-1">
            {tab.palette.map((color) => (
              <button
                key={color}
                type="button"
                title={color}
                aria-label={color}
                aria-pressed={color === current}
                onClick={() => apply(color)}
                style={{ backgroundColor: color }}
                className="size-7 rounded-button border border-line aria-pressed:outline-2 aria-pressed:outline-accent aria-pressed:outline-offset-1"
              />
            ))}
          </div>
          <div className="relative mt-2 flex items-center justify-between">
            <Button size="sm" variant="ghost" icon={<Pipette />} onClick={() => colorInput.current?.click()}>
              {t('editor.customColor')}
            </Button>
            <input
              ref={colorInput}
              type="color"
              tabIndex={-1}
              aria-hidden
              value={/^#[0-9a-f]{6}$/.test(current) ? current : tab.defaultColor}
              onChange={(event) => apply(event.target.value)}
              className="pointer-events-none absolute bottom-0 left-2 size-0 opacity-0"
            />
            <Button size="sm" variant="ghost" onClick={clear}>
              {t('editor.style.clear')}
            </Button>
          </div>
        </>
      )}
    </ToolbarPopover>
  )
}
