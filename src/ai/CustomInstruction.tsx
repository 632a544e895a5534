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

interface Written extends InstructionText {
  /** `null` for a new one. */
  id: string | null
  base: InstructionText
}

interface CustomInstructionProps {
  /** Sends an instruction. The draft stays on the device until `forget` is called, after the answer. */
  onSend(instruction: string, forget: () => void): void
  onCancel(): void
  asking<T>(question: () => Promise<T>): Promise<T>
}

const newInstruction: Written = { id: null, name: '', prompt: '', base: { name: '', prompt: '' } }

/** A custom instruction, which can be saved. */
export function CustomInstruction({ onSend, onCancel, asking }: CustomInstructionProps) {
  const { t } = useTranslation()
  const [saved, setSaved] = useState<readonly AiPrompt[]>([])
  const [shown, setShown] = useState(newInstruction)
  const [typed, keep] = usePersistedDraft<Written>('ai-instructions')
  /** Drafts that the user left by selecting a saved instruction. */
  const [kept, keepAside] = usePersistedDraft<readonly Written[]>('ai-instructions-aside')
  const aside = kept ?? []
  const written = typed ?? shown
  const { id: selectedId, name, prompt: instruction } = written
  const [writer] = useState(randomUuid)
  const latest = useLatest(written)
  const [isSaving, setSaving] = useState(false)
  const [status, showStatus] = useStatus()
  const box = useRef<HTMLTextAreaElement>(null)
  const cancel = () => {
    keep(null)
    onCancel()
  }
  // Escape closes the field but keeps its text.
  const layer = useFieldLayer(true, onCancel)
  const isBlank = !instruction.trim()

  useEffect(() => {
    box.current?.focus()
    // Errors are ignored, because a new instruction can still be written.
    api.aiPrompts.list().then(
      ({ items }) => setSaved(items),
      () => {},
    )
  }, [])

  const show = ({ id, name, prompt }: AiPrompt) => {
    keep(null)
    setShown({ id, name, prompt, base: { name, prompt } })
  }

  const pick = (prompt: AiPrompt) => {
    putAside(aside)
    show(prompt)
    showStatus(null)
    box.current?.focus()
  }

  /** Stores these drafts, and the current one if its text was changed. */
  const putAside = (others: readonly Written[]) => {
    const all = typed?.prompt.trim() && typed.prompt !== typed.base.prompt ? [...others, typed] : others
    keepAside(all.length > 0 ? all : null)
  }

  const goOn = (chosen: Written) => {
    putAside(aside.filter((one) => one !== chosen))
    keep(chosen)
    box.current?.focus()
  }

  const send = () => {
    if (isBlank) return
    // Errors are ignored, because the number of uses only affects the order.
    if (selectedId) api.aiPrompts.touch(selectedId).catch(() => {})
    onSend(instruction.trim(), () => keep(null))
  }

  const save = async () => {
    setSaving(true)
    showStatus(null)
    const text = { name: name.trim(), prompt: instruction.trim() }
    try {
      const stored = selectedId
        ? await api.aiPrompts.update(selectedId, text, written.base, writer)
        : await api.aiPrompts.create(text)
      setSaved((before) => [stored, ...before.filter(({ id }) => id !== stored.id)])
      // Shows changes by other devices unless the user has continued typing.
      if (latest.current.name === name && latest.current.prompt === instruction) show(stored)
      else keep({ ...latest.current, id: stored.id, base: text })
      showStatus({ kind: 'success', text: t(selectedId ? 'ai.customUpdateSuccess' : 'ai.customSaveSuccess') }, 2000)
    } catch (error) {
      if (selectedId && statusOf(error) === 404) {
        setSaved((before) => before.filter(({ id }) => id !== selectedId))
        keep({ ...latest.current, id: null })
        showStatus({ kind: 'error', text: t('ai.customGone') })
      } else showStatus({ kind: 'error', text: aiFailureText(error, t('ai.customSaveFailed')) }, 2000)
    }
    setSaving(false)
  }

  const remove = async ({ id }: AiPrompt) => {
    const isSure = await asking(() =>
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
      if (latest.current.id === id) keep({ ...latest.current, id: null })
      showStatus({ kind: 'success', text: t('ai.customDeleted') }, 1500)
    } catch (error) {
      showStatus({ kind: 'error', text: aiFailureText(error, t('ai.customSaveFailed')) })
    }
  }
  return (
    <>
      {aside.map((one) => (
        <div key={one.prompt} className="flex items-center gap-2 px-3.5 pb-1.5 text-sm">
          <span className="min-w-0 flex-1 truncate text-tertiary" title={one.prompt}>
            {t('ai.customAside', { text: one.prompt })}
          </span>
          <Button size="sm" variant="ghost" onClick={() => goOn(one)}>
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
                  onClick={() => pick(prompt)}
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
          onChange={(event) => keep({ ...written, name: event.target.value })}
        />
        <Textarea
          ref={box}
          {...layer}
          rows={3}
          aria-label={t('ai.customHint')}
          placeholder={t('ai.customPlaceholder')}
          value={instruction}
          onChange={(event) => keep({ ...written, prompt: event.target.value })}
          onKeyDown={(event) => {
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

interface Status {
  kind: 'success' | 'error'
  text: string
}

function useStatus() {
  const [status, setStatus] = useState<Status | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = (next: Status | null, duration?: number) => {
    clearTimeout(timer.current)
    setStatus(next)
    if (duration) timer.current = setTimeout(() => setStatus(null), duration)
  }

  return [status, show] as const
}
