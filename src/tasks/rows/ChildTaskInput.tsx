import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import '../texts'

interface ChildTaskInputProps {
  parentId: string
  indent: number
  /** false: it failed, and the text comes back. */
  onSubmit(title: string, parentId: string): Promise<boolean>
  onCancel(): void
}

/** One subtask after the other. */
export function ChildTaskInput({ parentId, indent, onSubmit, onCancel }: ChildTaskInputProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => field.current?.focus(), [])
  useLayer(true, onCancel)

  const submit = async (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    const title = text.trim()
    if (!title) return
    // Taken out at once: a second Enter makes no second task, and typing goes on meanwhile.
    setText('')
    if (!(await onSubmit(title, parentId))) setText((before) => [title, before].filter(Boolean).join(' '))
  }
  return (
    <div style={{ paddingLeft: indent }} className="flex h-9 items-center gap-3 pr-2">
      <Plus className="size-4 shrink-0 text-faint" />
      <input
        ref={field}
        value={text}
        placeholder={t('tasks.addChildPlaceholder')}
        aria-label={t('tasks.addChild')}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={submit}
        onBlur={() => !text.trim() && afterPress(onCancel)}
        className="min-w-0 flex-1 bg-transparent outline-none placeholder:text-quaternary"
      />
      <IconButton label={t('common.close')} onMouseDown={(event) => event.preventDefault()} onClick={onCancel}>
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
