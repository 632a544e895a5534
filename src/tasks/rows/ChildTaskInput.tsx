import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { type ObservableValue, useObservableValue } from '@/lib/observableValue'
import { IconButton } from '@/ui/IconButton'
import { useFieldLayer } from '@/ui/layers'
import type { SubtaskDraft } from '../offline/taskDrafts'
import '../texts'

interface ChildTaskInputProps {
  id: string
  /** The drafts of all subtask fields, which are kept when a field is unmounted. */
  typed: ObservableValue<readonly SubtaskDraft[]>
  /** The draft whose field gets the focus, because the user has just opened it; other fields are only restored. */
  wanted: RefObject<string | null>
  indent: number
  /** Resolves to false on failure; the text is then restored. */
  onSubmit(title: string, parentId: string): Promise<boolean>
}

/** Input for adding several subtasks in a row. */
export function ChildTaskInput({ id, typed, wanted, indent, onSubmit }: ChildTaskInputProps) {
  const { t } = useTranslation()
  const line = useObservableValue(typed).find((one) => one.id === id)
  const text = line?.text ?? ''
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (wanted.current !== id) return
    wanted.current = null
    field.current?.focus()
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length)
  }, [wanted, id])
  const write = (next: string) => typed.set(typed.get().map((one) => (one.id === id ? { ...one, text: next } : one)))
  const close = () => typed.set(typed.get().filter((one) => one.id !== id))
  const layer = useFieldLayer(true, close)
  const closeEmpty = () => typed.set(typed.get().filter((one) => one.id !== id || one.text.trim()))

  const submit = async (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    const title = text.trim()
    if (!title || !line) return
    // Cleared at once, so that pressing Enter twice creates one task and the user can continue typing.
    write('')
    if (await onSubmit(title, line.parentId)) return
    const now = typed.get().find((one) => one.id === id)
    if (now) write([title, now.text].filter(Boolean).join(' '))
    else typed.set([...typed.get(), { ...line, text: title }])
  }
  return (
    <div style={{ paddingLeft: indent }} className="flex h-9 items-center gap-3 pr-2">
      <Plus className="size-4 shrink-0 text-faint" />
      <input
        ref={field}
        value={text}
        placeholder={t('tasks.addChildPlaceholder')}
        aria-label={t('tasks.addChild')}
        onChange={(event) => write(event.target.value)}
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

/** Waits for the end of a click, because removing the field earlier would move the rows under the pointer. */
function afterPress(action: () => void): void {
  if (!document.documentElement.matches(':active')) action()
  else window.addEventListener('pointerup', () => setTimeout(action), { once: true })
}
