/*
 * Renders the controls that belong to the selected tool. Crop gets a hint and, once there is a
 * selection, buttons to apply or cancel it; mosaic gets three widths; the remaining tools get
 * colours plus either font sizes or line widths. The component keeps no state of its own: a choice
 * is passed up as a complete new style, and the pressed button follows from the style that comes
 * back.
 */
import type { CSSProperties } from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { Button } from '@/ui/Button'
import { DialogActions } from '@/ui/DialogActions'
import type { DrawingStyle, Tool } from './useDrawing'
import '../texts'

interface ToolOptionsProps {
  tool: Tool
  drawingStyle: DrawingStyle
  /**
   * Receives a copy of the whole style with one field replaced, so the choices made for other
   * tools survive.
   */
  onChange(drawingStyle: DrawingStyle): void
  hasCrop: boolean
  onApplyCrop(): void
  onCancelCrop(): void
}

/**
 * The pressed state is found by comparing strings, so a starting colour must be spelled exactly
 * like its entry here to appear as chosen.
 */
export const IMAGE_EDIT_COLORS = [
  '#ff3b30',
  '#ff9500',
  '#ffcc00',
  '#34c759',
  '#0a84ff',
  '#bf5af2',
  '#ffffff',
  '#111827',
] as const

/**
 * The values of a list also serve as React keys and are compared with the current style, so they
 * must be unique. A style value that isn't listed leaves no button pressed.
 */
const lineWidths = [3, 6, 10] as const
const mosaicWidths = [24, 36, 52] as const
const fontSizes = [24, 36, 52] as const

/** Options of the selected tool, such as colour and line width. */
export function ToolOptions({ tool, drawingStyle, onChange, hasCrop, onApplyCrop, onCancelCrop }: ToolOptionsProps) {
  const { t } = useTranslation()
  if (tool === 'crop') {
    return (
      <>
        <span className="text-tertiary">{t('tiptap.imageEditCropHint')}</span>
        {hasCrop && (
          <DialogActions onCancel={onCancelCrop} size="sm" onClick={onApplyCrop}>
            {t('tiptap.imageEditApplyCrop')}
          </DialogActions>
        )}
      </>
    )
  }

  if (tool === 'mosaic') {
    // The label depends on the position in the list, 1 to 3. A fourth width would need another
    // translation and a wider cast.
    return mosaicWidths.map((mosaicWidth, index) => (
      <Button
        key={mosaicWidth}
        size="sm"
        variant="ghost"
        aria-pressed={drawingStyle.mosaicWidth === mosaicWidth}
        onClick={() => onChange({ ...drawingStyle, mosaicWidth })}
      >
        {t(`tiptap.imageEditSize${(index + 1) as 1 | 2 | 3}`)}
      </Button>
    ))
  }

  // Brings font sizes and line widths into one shape, so that a single block of buttons below can
  // show both. The samples are limited to fit a small button: font sizes 24, 36 and 52 appear as
  // 12, 14.4 and 18 px, and a line of thickness 3 is 12 px wide instead of 6.
  const sizes =
    tool === 'text'
      ? fontSizes.map((fontSize) => ({
          size: fontSize,
          label: t('tiptap.imageEditFontSize'),
          isChosen: drawingStyle.fontSize === fontSize,
          choose: () => onChange({ ...drawingStyle, fontSize }),
          sample: <b style={{ fontSize: clamp(fontSize / 2.5, 12, 18) }}>A</b>,
        }))
      : lineWidths.map((thickness) => ({
          size: thickness,
          label: t('tiptap.imageEditThickness'),
          isChosen: drawingStyle.thickness === thickness,
          choose: () => onChange({ ...drawingStyle, thickness }),
          sample: (
            <i style={{ width: Math.max(12, 2 * thickness), height: thickness }} className="rounded-full bg-current" />
          ),
        }))
  return (
    <>
      {IMAGE_EDIT_COLORS.map((color) => (
        <button
          key={color}
          type="button"
          aria-label={`${t('tiptap.imageEditColor')} ${color}`}
          aria-pressed={drawingStyle.color === color}
          onClick={() => onChange({ ...drawingStyle, color })}
          style={{ '--pen': color } as CSSProperties}
          className="size-6 flex-none rounded-full border border-line-strong bg-(--pen) outline-offset-2 aria-pressed:outline-2 aria-pressed:outline-accent"
        />
      ))}
      <i aria-hidden className="mx-1 h-5 w-px flex-none bg-line" />
      {sizes.map(({ size, label, isChosen, choose, sample }) => (
        <Button
          key={size}
          size="sm"
          variant="ghost"
          aria-label={`${label} ${size}`}
          aria-pressed={isChosen}
          onClick={choose}
          className="min-w-9 px-2!"
        >
          {sample}
        </Button>
      ))}
    </>
  )
}
