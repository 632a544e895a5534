import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { useValue, type Value } from '@/lib/value'
import { IconButton } from '@/ui/IconButton'
import { useFieldLayer } from '@/ui/layers'
import type { TypedChild } from '../offline/typedLines'
import '../texts'

interface ChildTaskInputProps {
  /** It outlives this field. */
  typed: Value<TypedChild>
  /** Somebody has just asked for the field: otherwise its words are only there again. */
  isWanted: RefObject<boolean>
  indent: number
  /** false: it failed, and the text comes back. */
  onSubmit(title: string, parentId: string): Promise<boolean>
}

/** One subtask after the other. */
export function ChildTaskInput({ typed, isWanted, indent, onSubmit }: ChildTaskInputProps) {
  const { t } = useTranslation()
  const { text, parentId } = useValue(typed)
  const field = useRef<HTMLInputElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the field moves to whatever task gets the next one
  useEffect(() => {
    if (isWanted.current) field.current?.focus()
    isWanted.current = false
  }, [isWanted, parentId])
  const close = () => typed.set({ text: '', parentId: null })
  const layer = useFieldLayer(true, close)
  /** Unless it has gone on to another task since. */
  const closeEmpty = () => typed.get().parentId === parentId && !typed.get().text.trim() && close()

  const submit = async (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    const title = text.trim()
    if (!title || !parentId) return
    // Taken out at once: a second Enter makes no second task, and typing goes on meanwhile.
    typed.change({ text: '' })
    if (await onSubmit(title, parentId)) return
    const now = typed.get()
    typed.set({ text: [title, now.text].filter(Boolean).join(' '), parentId: now.parentId ?? parentId })
  }
  return (
    <div style={{ paddingLeft: indent }} className="flex h-9 items-center gap-3 pr-2">
      <Plus className="size-4 shrink-0 text-faint" />
      <input
        ref={field}
        value={text}
        placeholder={t('tasks.addChildPlaceholder')}
        aria-label={t('tasks.addChild')}
        onChange={(event) => typed.change({ text: event.target.value })}
        onKeyDown={submit}
        onFocus={layer.onFocus}
        onBlur={() => {
          layer.onBlur()
          afterPress(closeEmpty)
        }}
        className="min-w-0 flex-1 bg-transparent outline-none placeholder:text-quaternary"
      />
      <IconButton label={t('common.close')} onMouseDown={(event) => event.preventDefault()} onClick={close}>
        <X />
      </IconButton>
    </div>
  )
}

/** Were the field gone at once, the rows would move away from under the pointer that has just been pressed on one. */
function afterPress(action: () => void): void {
  if (!document.documentElement.matches(':active')) action()
  else window.addEventListener('pointerup', () => setTimeout(action), { once: true })
}
