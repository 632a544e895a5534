/*
 * Lets the user type text directly on the image and reports it with the viewport position at which
 * it was displayed. A layout effect sizes the box and shifts it back inside the image after
 * changes to the text, position, zoom or font size. The text can be applied with the button, with
 * Ctrl or Cmd and Enter, or by the parent through the ref handle. Wrapped lines are read from the
 * rendered field, so it must still be mounted at that moment.
 */
import { Check, X } from 'lucide-react'
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { IconButton } from '@/ui/IconButton'
import type { Point } from '@/ui/pictureGestures'
import type { DrawingStyle } from './useDrawing'
import { getWrappedLines } from './wrappedLines'
import '../texts'

export interface TextBoxHandle {
  /** Applies the text. Returns false if it is empty. */
  finish(): boolean
}

interface TextBoxProps {
  ref: Ref<TextBoxHandle>
  /**
   * In image pixels. Dividing by the size of `picture` gives the percentage at which the box is
   * placed.
   */
  point: Point
  picture: { width: number; height: number }
  drawingStyle: DrawingStyle
  zoom: number
  /** Called with the text, with line breaks as displayed, and its viewport position. */
  onDone(text: string, position: { clientX: number; clientY: number }): void
  onClose(): void
}

const maxWidth = 320
const lineHeight = 1.2

/** Text field on the image, in the final font size. It is kept within the image. */
export function TextBox({ ref, point, picture, drawingStyle, zoom, onDone, onClose }: TextBoxProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const panel = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  // Delayed: the click that opened the box would remove the focus again.
  useEffect(() => {
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the text and its size decide how high the box is
  useLayoutEffect(() => {
    const box = panel.current
    const imageElement = box?.offsetParent
    if (!box || !field.current || !(imageElement instanceof HTMLElement)) return
    // offsetWidth and offsetHeight ignore CSS transforms, so the zoom factor has to be multiplied
    // in.
    const imageSize = { width: imageElement.offsetWidth * zoom, height: imageElement.offsetHeight * zoom }
    box.style.width = `${Math.min(maxWidth, imageSize.width)}px`
    // Without this reset, scrollHeight would not drop below the current height and the field could
    // not shrink after text is deleted.
    field.current.style.height = 'auto'
    field.current.style.height = `${field.current.scrollHeight}px`
    // Returns how far the box must move back, but not more than its start, so that it doesn't
    // leave the image on the other side. Start 900, size 320 and available 1000 give 220.
    const getOverflow = (start: number, size: number, available: number) =>
      Math.min(start, Math.max(0, start + size - available))
    const shiftX = getOverflow((point.x / picture.width) * imageSize.width, box.offsetWidth, imageSize.width)
    const shiftY = getOverflow((point.y / picture.height) * imageSize.height, box.offsetHeight, imageSize.height)
    // The inverse scale keeps the box at its normal size on a zoomed image. The shift comes after
    // it and is scaled too, which is why it is calculated in zoomed pixels.
    box.style.transform = `scale(${1 / zoom}) translate(${-shiftX}px, ${-shiftY}px)`
  }, [text, point, picture, zoom, drawingStyle.fontSize])

  const finish = () => {
    if (!field.current) return
    const { left, top } = field.current.getBoundingClientRect()
    const { paddingLeft, paddingTop } = getComputedStyle(field.current)
    // CSS puts half of the extra line height above the glyphs: 2.4 px at font size 24. Adding it
    // gives the top of the text itself.
    const halfLeading = ((lineHeight - 1) / 2) * drawingStyle.fontSize
    onDone(getWrappedLines(field.current).join('\n').trimEnd(), {
      clientX: left + Number.parseFloat(paddingLeft),
      clientY: top + Number.parseFloat(paddingTop) + halfLeading,
    })
  }
  // There is no dependency list, so the handle is renewed after each render and `finish` sees the
  // current text.
  useImperativeHandle(ref, () => ({
    finish() {
      if (text.trim()) finish()
      return text.trim() !== ''
    },
  }))
  return (
    <div
      ref={panel}
      onPointerDown={(event) => event.stopPropagation()}
      style={{ left: `${(point.x / picture.width) * 100}%`, top: `${(point.y / picture.height) * 100}%` }}
      className="ui-panel absolute z-10 flex origin-top-left flex-col"
    >
      <textarea
        ref={field}
        rows={1}
        value={text}
        aria-label={t('tiptap.imageEditTextPlaceholder')}
        placeholder={t('tiptap.imageEditTextPlaceholder')}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // Enter alone still adds a line break, and an Enter that confirms an input method's
          // suggestion must not apply the text.
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
          event.preventDefault()
          finish()
        }}
        style={{
          color: drawingStyle.color,
          font: `600 ${drawingStyle.fontSize}px/${lineHeight} system-ui, sans-serif`,
        }}
        className="resize-none overflow-hidden rounded-button bg-field/20 px-2 py-1 outline-none"
      />
      <div className="flex justify-end p-1">
        <IconButton label={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
        <IconButton label={t('tiptap.imageEditTextDone')} disabled={!text.trim()} onClick={finish}>
          <Check />
        </IconButton>
      </div>
    </div>
  )
}
