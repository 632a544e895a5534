import { Check, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { IconButton } from '@/ui/IconButton'
import type { Point } from '@/ui/pictureGestures'
import { textOverlayTransform } from './operations'
import type { Pens } from './useDrawing'

interface TextBoxProps {
  point: Point
  picture: { width: number; height: number }
  pens: Pens
  onDone(text: string): void
  onClose(): void
}

/** Takes the words for a place of the picture. */
export function TextBox({ point, picture, pens, onDone, onClose }: TextBoxProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const field = useRef<HTMLTextAreaElement>(null)
  // The press that opened the box would take the focus away again.
  useEffect(() => {
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [])
  return (
    <div
      onPointerDown={(event) => event.stopPropagation()}
      style={{
        left: `${(point.x / picture.width) * 100}%`,
        top: `${(point.y / picture.height) * 100}%`,
        transform: textOverlayTransform(point, picture),
      }}
      className="ui-panel absolute z-10 flex w-56 flex-col p-1"
    >
      <textarea
        ref={field}
        rows={2}
        value={text}
        aria-label={t('tiptap.imageEditTextPlaceholder')}
        placeholder={t('tiptap.imageEditTextPlaceholder')}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
          event.preventDefault()
          onDone(text.trim())
        }}
        style={{ color: pens.color, fontSize: Math.min(pens.fontSize, 32) }}
        className="resize-none rounded-button bg-field/20 px-2 py-1 font-semibold leading-tight outline-none"
      />
      <div className="flex justify-end">
        <IconButton label={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
        <IconButton label={t('tiptap.imageEditTextDone')} disabled={!text.trim()} onClick={() => onDone(text.trim())}>
          <Check />
        </IconButton>
      </div>
    </div>
  )
}
