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
  draftId: string
  /** The drafts of all subtask fields, which are kept when a field is unmounted. */
  drafts: ObservableValue<readonly SubtaskDraft[]>
  /** The draft whose field gets the focus, because the user has just opened it; other fields are only restored. */
  focusRequest: RefObject<string | null>
  indent: number
  /** Resolves to false on failure; the text is then restored. */
  onSubmit(title: string, parentId: string): Promise<boolean>
}

/** Input for adding several subtasks in a row. */
export function ChildTaskInput({ draftId, drafts, focusRequest, indent, onSubmit }: ChildTaskInputProps) {
  const { t } = useTranslation()
  const draft = useObservableValue(drafts).find((one) => one.id === draftId)
  const text = draft?.text ?? ''
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (focusRequest.current !== draftId) return
    focusRequest.current = null
    field.current?.focus()
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length)
  }, [focusRequest, draftId])
  const setText = (next: string) =>
    drafts.set(drafts.get().map((one) => (one.id === draftId ? { ...one, text: next } : one)))
  const close = () => drafts.set(drafts.get().filter((one) => one.id !== draftId))
  const layer = useFieldLayer(true, close)
  const runAfterClick = useRunAfterClick()
  const closeIfEmpty = () => drafts.set(drafts.get().filter((one) => one.id !== draftId || one.text.trim()))

  const submit = async (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    const title = text.trim()
    if (!title || !draft) return
    // Cleared at once, so that pressing Enter twice creates one task and the user can continue typing.
    setText('')
    if (await onSubmit(title, draft.parentId)) return
    const currentDraft = drafts.get().find((one) => one.id === draftId)
    if (currentDraft) setText([title, currentDraft.text].filter(Boolean).join(' '))
    else drafts.set([...drafts.get(), { ...draft, text: title }])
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
        onFocus={layer.onFocus}
        onBlur={() => {
          layer.onBlur()
          runAfterClick(closeIfEmpty)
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
function useRunAfterClick(): (action: () => void) => void {
  const isPressed = useRef(false)
  useEffect(() => {
    const listeners = new AbortController()
    for (const type of ['pointerdown', 'pointerup', 'pointercancel']) {
      const remember = () => {
        isPressed.current = type === 'pointerdown'
      }
      window.addEventListener(type, remember, { capture: true, signal: listeners.signal })
    }
    return () => listeners.abort()
  }, [])
  return (action) => {
    // On touch screens, the field loses the focus between `pointerup` and `click`. Firefox sets `:active` only later.
    const isTap = !isPressed.current && document.documentElement.matches(':active')
    if (!isPressed.current && !isTap) action()
    else addEventListener(isTap ? 'click' : 'pointerup', () => setTimeout(action), { capture: true, once: true })
  }
}
