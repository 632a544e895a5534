import clsx from 'clsx'
import { useEffect, useRef, useState } from 'react'
import { isComposing } from '@/lib/isComposing'
import { useFitHeight, useOneLine } from '@/ui/growingField'
import { useFieldLayer } from '@/ui/layers'

interface NodeFieldProps {
  text: string
  onType(text: string): void
  onEnd(): void
  /** Called for Tab. Without it, Tab leaves the field. */
  onAddChild?(): void
  className: string
}

/** The text field of a node. Enter, Escape, Tab and leaving the field all save the text. */
export function NodeField({ text, onType, onEnd, onAddChild, className }: NodeFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const layer = useFieldLayer(true, onEnd)
  const initialProps = useRef({ onType, text })
  useEffect(() => {
    const { onType, text } = initialProps.current
    onType(text) // Tells the editor which node is being edited.
    field.current?.focus({ preventScroll: true })
    field.current?.select()
  }, [])

  useFitHeight(field)
  useOneLine(field)

  return (
    <textarea
      ref={field}
      rows={1}
      enterKeyHint="done"
      value={typed ?? text}
      onChange={({ target }) => {
        setTyped(target.value)
        onType(target.value)
      }}
      onFocus={layer.onFocus}
      onBlur={() => {
        layer.onBlur()
        onEnd()
      }}
      onKeyDown={(event) => {
        const action = { Enter: onEnd, Tab: onAddChild }[event.key]
        if (!action || (event.key === 'Enter' && event.shiftKey) || isComposing(event.nativeEvent)) return
        event.preventDefault()
        event.stopPropagation()
        if (!event.repeat) action()
      }}
      className={clsx('field-sizing-content min-w-0 flex-1 resize-none overflow-hidden leading-5', className)}
    />
  )
}
