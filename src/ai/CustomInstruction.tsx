/*
 * Lets the user write an instruction, send it, and keep it among the saved ones on the server. The
 * text shown is the persisted draft if there is one, otherwise the instruction shown last, so
 * typing writes the draft and showing an instruction clears it. Selecting a saved instruction
 * moves changed text to a second persisted list, from which it can be continued. Saving creates or
 * updates, depending on whether the draft has an id.
 */
import clsx from 'clsx'
import { Trash2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AiPrompt } from '@/api/routes/ai'
import { statusOf } from '@/lib/errors'
import { isComposing } from '@/lib/isComposing'
import { randomUuid } from '@/lib/randomUuid'
import { useLatest } from '@/lib/useLatest'
import { usePersistedDraft } from '@/offline'
import { showConfirmDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { Textarea } from '@/ui/Textarea'
import { aiFailureText } from './failure'
import './texts'

type InstructionText = Pick<AiPrompt, 'name' | 'prompt'>

interface InstructionDraft extends InstructionText {
  /** `null` for a new one. */
  id: string | null
  /**
   * The saved text this draft started from. `save` passes it along with an update, and a prompt
   * equal to it counts as unchanged when drafts are put aside.
   */
  base: InstructionText
}

interface CustomInstructionProps {
  /** Sends an instruction. The draft stays on the device until `clearDraft` is called, after the answer. */
  onSend(instruction: string, clearDraft: () => void): void
  onCancel(): void
  keepPanelOpenDuring<T>(showDialog: () => Promise<T>): Promise<T>
}

const newInstruction: InstructionDraft = { id: null, name: '', prompt: '', base: { name: '', prompt: '' } }

export function CustomInstruction({ onSend, onCancel, keepPanelOpenDuring }: CustomInstructionProps) {
  const { t } = useTranslation()
  const [saved, setSaved] = useState<readonly AiPrompt[]>([])
  const [shownInstruction, setShownInstruction] = useState(newInstruction)
  const [draft, storeDraft] = usePersistedDraft<InstructionDraft>('ai-instructions')
  /** Drafts that the user left by selecting a saved instruction. */
  const [storedOtherDrafts, storeOtherDrafts] = usePersistedDraft<readonly InstructionDraft[]>('ai-instructions-aside')
  const otherDrafts = storedOtherDrafts ?? []
  const currentDraft = draft ?? shownInstruction
  const { id: selectedId, name, prompt: instruction } = currentDraft
  // Stays the same over renders, so all updates from one mounted component carry the same id.
  const [writer] = useState(randomUuid)
  // `save` and `remove` read this after waiting, when the values they closed over may be out of
  // date.
  const latest = useLatest(currentDraft)
  const [isSaving, setSaving] = useState(false)
  const [status, showStatus] = useStatus()
  const textarea = useRef<HTMLTextAreaElement>(null)
  // Drops the current draft before closing. Drafts that were put aside stay stored.
  const cancel = () => {
    storeDraft(null)
    onCancel()
  }
  // Escape closes the field but keeps its text.
  const layer = useFieldLayer(true, onCancel)
  const isBlank = !instruction.trim()

  useEffect(() => {
    textarea.current?.focus()
    // Errors are ignored, because a new instruction can still be written.
    api.aiPrompts.list().then(
      ({ items }) => setSaved(items),
      () => {},
    )
  }, [])

  // The draft must be cleared, because it takes precedence over `shownInstruction`. The text shown
  // also becomes the base of the next edit.
  const showInstruction = ({ id, name, prompt }: AiPrompt) => {
    storeDraft(null)
    setShownInstruction({ id, name, prompt, base: { name, prompt } })
  }

  // Puts changed text aside first, as showing the instruction drops the draft. Selecting the
  // instruction that is being edited does this too, and brings back its saved text.
  const selectInstruction = (prompt: AiPrompt) => {
    storeWithCurrentDraft(otherDrafts)
    showInstruction(prompt)
    showStatus(null)
    textarea.current?.focus()
  }

  /** Stores these drafts, and the current one if its text was changed. */
  const storeWithCurrentDraft = (others: readonly InstructionDraft[]) => {
    // Blank text and text equal to its base aren't kept. A new instruction has an empty base, so
    // "A letter" typed there is kept.
    const all = draft?.prompt.trim() && draft.prompt !== draft.base.prompt ? [...others, draft] : others
    storeOtherDrafts(all.length > 0 ? all : null)
  }

  // Swaps two drafts: the chosen one leaves the list and the current one, if changed, joins its
  // end. The comparison is by identity, so `chosen` must come from `otherDrafts`.
  const continueDraft = (chosen: InstructionDraft) => {
    storeWithCurrentDraft(otherDrafts.filter((one) => one !== chosen))
    storeDraft(chosen)
    textarea.current?.focus()
  }

  // Checks for blank text itself, because the keyboard shortcut doesn't pass through the disabled
  // button. Unsaved changes are sent too, without updating the saved instruction.
  const send = () => {
    if (isBlank) return
    // Errors are ignored, because the number of uses only affects the order.
    if (selectedId) api.aiPrompts.touch(selectedId).catch(() => {})
    onSend(instruction.trim(), () => storeDraft(null))
  }

  // `name`, `instruction` and `selectedId` keep their values from the click, while the user can go
  // on typing during the request.
  const save = async () => {
    setSaving(true)
    showStatus(null)
    const text = { name: name.trim(), prompt: instruction.trim() }
    try {
      const stored = selectedId
        ? await api.aiPrompts.update(selectedId, text, currentDraft.base, writer)
        : await api.aiPrompts.create(text)
      // Removing the id first avoids a second entry after an update. Then the text is settled: if
      // "kind letter" was sent and the field now has "kind letter, please", the longer text stays
      // as the draft with "kind letter" as its base, so the next update starts from what this
      // device sent. If nothing was typed, the stored version is shown.
      setSaved((before) => [stored, ...before.filter(({ id }) => id !== stored.id)])
      // Shows changes by other devices unless the user has continued typing.
      if (latest.current.name === name && latest.current.prompt === instruction) showInstruction(stored)
      else storeDraft({ ...latest.current, id: stored.id, base: text })
      showStatus({ kind: 'success', text: t(selectedId ? 'ai.customUpdateSuccess' : 'ai.customSaveSuccess') }, 2000)
    } catch (error) {
      // The text outlives its deleted instruction as a draft without an id, so the next save
      // creates a new one. This message has no duration and stays until the next one replaces or
      // clears it.
      if (selectedId && statusOf(error) === 404) {
        setSaved((before) => before.filter(({ id }) => id !== selectedId))
        storeDraft({ ...latest.current, id: null })
        showStatus({ kind: 'error', text: t('ai.customGone') })
      } else showStatus({ kind: 'error', text: aiFailureText(error, t('ai.customSaveFailed')) }, 2000)
    }
    setSaving(false)
  }

  const remove = async ({ id }: AiPrompt) => {
    const isSure = await keepPanelOpenDuring(() =>
      showConfirmDialog({
        title: t('common.delete'),
        description: t('ai.customDeleteConfirm'),
        confirmText: t('common.delete'),
        danger: true,
      }),
    )
    if (!isSure) return
    try {
      await api.aiPrompts.remove(id)
      setSaved((before) => before.filter((one) => one.id !== id))
      // Compared after the request, as another instruction may have been selected by then. If the
      // deleted one is still shown, its text becomes the draft of a new one.
      if (latest.current.id === id) storeDraft({ ...latest.current, id: null })
      showStatus({ kind: 'success', text: t('ai.customDeleted') }, 1500)
    } catch (error) {
      showStatus({ kind: 'error', text: aiFailureText(error, t('ai.customSaveFailed')) })
    }
  }
  return (
    <>
      {otherDrafts.map((one) => (
        <div key={one.prompt} className="flex items-center gap-2 px-3.5 pb-1.5 text-sm">
          <span className="min-w-0 flex-1 truncate text-tertiary" title={one.prompt}>
            {t('ai.customAside', { text: one.prompt })}
          </span>
          <Button size="sm" variant="ghost" onClick={() => continueDraft(one)}>
            {t('ai.customGoOn')}
          </Button>
        </div>
      ))}
      {saved.length > 0 && (
        <section className="border-line border-b pb-1.5">
          <h3 className="ui-caption px-3.5 pb-1">{t('ai.customSavedTitle')}</h3>
          <ul className="max-h-36 overflow-y-auto px-1.5">
            {saved.map((prompt) => (
              <li
                key={prompt.id}
                className={clsx(
                  'ui-host flex items-center rounded-button pr-0.5',
                  prompt.id === selectedId ? 'bg-active' : 'hover:bg-hover',
                )}
              >
                <button
                  type="button"
                  title={prompt.prompt}
                  aria-pressed={prompt.id === selectedId}
                  onClick={() => selectInstruction(prompt)}
                  className="flex min-h-[30px] min-w-0 flex-1 items-center gap-2 rounded-button px-2 text-left text-secondary -outline-offset-2 pointer-coarse:min-h-11"
                >
                  <span className="min-w-0 flex-1 truncate">{prompt.name}</span>
                  {prompt.usageCount > 0 && (
                    <span className="text-tertiary text-xs tabular-nums">×{prompt.usageCount}</span>
                  )}
                </button>
                <IconButton label={t('common.delete')} danger onClick={() => void remove(prompt)} className="ui-tools">
                  <Trash2 />
                </IconButton>
              </li>
            ))}
          </ul>
        </section>
      )}
      <div className="flex flex-col gap-2 px-3.5 py-2.5">
        <p className="text-sm text-tertiary">{t('ai.customHint')}</p>
        <Input
          aria-label={t('ai.customSaveNamePlaceholder')}
          placeholder={t('ai.customSaveNamePlaceholder')}
          maxLength={80}
          value={name}
          onChange={(event) => storeDraft({ ...currentDraft, name: event.target.value })}
        />
        <Textarea
          ref={textarea}
          {...layer}
          rows={3}
          aria-label={t('ai.customHint')}
          placeholder={t('ai.customPlaceholder')}
          value={instruction}
          onChange={(event) => storeDraft({ ...currentDraft, prompt: event.target.value })}
          onKeyDown={(event) => {
            // Ctrl+Enter and Cmd+Enter send. Plain Enter and Shift+Enter keep their usual meaning
            // in the textarea, and Enter during composition belongs to the input method.
            if (event.key !== 'Enter' || event.shiftKey || !(event.ctrlKey || event.metaKey)) return
            if (isComposing(event.nativeEvent)) return
            event.preventDefault()
            send()
          }}
        />
      </div>
      <footer className="flex flex-wrap items-center gap-1 border-line border-t px-2.5 py-2">
        <Button size="sm" disabled={isBlank} onClick={send}>
          {t('ai.customSend')}
        </Button>
        <Button size="sm" variant="ghost" busy={isSaving} disabled={isBlank || !name.trim()} onClick={save}>
          {t(selectedId ? 'ai.customUpdate' : 'ai.customSave')}
        </Button>
        <Button size="sm" variant="ghost" onClick={cancel}>
          {t('common.cancel')}
        </Button>
        {status && (
          <span
            role={status.kind === 'success' ? 'status' : 'alert'}
            className={clsx('ml-1 break-words text-sm', status.kind === 'success' ? 'text-success' : 'text-danger')}
          >
            {status.text}
          </span>
        )}
      </footer>
    </>
  )
}

/**
 * `kind` also picks the role of the message: `status` for success, `alert` for an error.
 */
interface Status {
  kind: 'success' | 'error'
  text: string
}

/**
 * Holds one message at a time. Without a duration it stays until the next call of `show`.
 */
function useStatus() {
  const [status, setStatus] = useState<Status | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = (next: Status | null, duration?: number) => {
    // The previous timer would otherwise remove the new message early: if it was set to 2000 ms
    // and the new message came after 1500 ms, that message would be gone 500 ms later.
    clearTimeout(timer.current)
    setStatus(next)
    if (duration) timer.current = setTimeout(() => setStatus(null), duration)
  }

  return [status, show] as const
}
