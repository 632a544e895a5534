/*
 * Lets the user pick, type or remove the icon of one note. It starts with the cached icon and
 * keeps the inputs disabled until a fresh load has finished. Presets and the text field change the
 * same draft; nothing is sent before the form is submitted or the icon is removed. After a
 * successful save it shows a toast and closes.
 */
import clsx from 'clsx'
import { Image, SmilePlus, Trash2 } from 'lucide-react'
import { type SubmitEvent, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { codeOf } from '@/lib/errors'
import { isDataImageIcon, isShortIcon, maxIconLength } from '@/lib/noteIcon'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { IconText } from '@/ui/IconText'
import { getCachedNoteIcon, loadNoteIcons, saveNoteIcon } from './noteIcons'
import '../texts'

/**
 * Split at spaces and not into characters, because some of these emoji consist of several code
 * points and would fall apart.
 */
const noteIconPresets =
  '📝 📌 📚 💡 ✅ ⭐ 🔥 🎯 🚀 💻 🧠 📅 💼 🏠 ❤️ 🔖 📖 ✍️ 🗂️ 🔒 🌱 🎨 📊 🧩 🔬 🛠️ 🎵 🌍 💬 📎 🧪 ☕'.split(' ')

export function NoteIconDialog({ noteId, onClose }: { noteId: string; onClose(): void }) {
  const { t } = useTranslation()
  // The icon known to be stored, kept apart from the draft in `value`. It decides whether there is
  // something to remove and whether the draft differs.
  const [storedIcon, setStoredIcon] = useState(() => getCachedNoteIcon(noteId) ?? '')
  const [value, setValue] = useState(storedIcon)
  const [isLoading, setLoading] = useState(true)
  const { isBusy: isSaving, error, setError, send } = useSending(t('noteIcon.failed'))
  const isBusy = isLoading || isSaving
  const field = useRef<HTMLInputElement>(null)
  const formId = useId()

  // The cached icon may be outdated, so it is loaded again. `loadNoteIcons` catches failed
  // requests itself, so this continues after a failure too, with whatever the cache holds, and the
  // dialog doesn't stay disabled.
  useEffect(() => {
    let isCurrent = true
    void loadNoteIcons([noteId]).then(() => {
      // Ignores an answer that arrives after the dialog was closed or was given another note.
      if (!isCurrent) return
      const icon = getCachedNoteIcon(noteId) ?? ''
      setStoredIcon(icon)
      setValue(icon)
      setLoading(false)
    })
    return () => {
      isCurrent = false
    }
  }, [noteId])

  // A disabled field can't take the focus, so this waits until loading has ended. It also returns
  // the focus to the field after a failed save.
  useEffect(() => {
    if (!isBusy) field.current?.focus()
  }, [isBusy])

  // The trimmed text is what gets checked, compared and saved: a stored 🚀 with spaces typed around
  // it counts as unchanged.
  const icon = value.trim()
  const isPicture = isDataImageIcon(icon)
  // A picture is a long data URL, so the rule for short icons doesn't apply to it.
  const isInvalid = !isPicture && !isShortIcon(icon)
  const isUnchanged = icon === storedIcon
  const choose = (next: string) => {
    setValue(next)
    // The last error belonged to the previous draft.
    setError('')
  }

  // An empty text is sent as `null`, which removes the icon. The remove button uses this
  // regardless of the draft.
  const save = (next: string) =>
    send(async () => {
      // Only the error for a locked note is replaced by an explanation; others reach `send`
      // unchanged. Either way the throw skips the toast and the closing, so the draft is kept.
      await saveNoteIcon(noteId, next || null).catch((error) => {
        throw codeOf(error) === 'NOTE_LOCKED' ? new Error(t('noteIcon.locked')) : error
      })
      toast.success(t('noteIcon.done'))
      onClose()
    })

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Repeats the conditions of the save button, so that a submit which doesn't come from that
    // button can't send an invalid or unchanged icon.
    if (!isBusy && !isInvalid && !isUnchanged) void save(icon)
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!isSaving}
      icon={<SmilePlus />}
      title={t('noteIcon.title')}
      description={t('noteIcon.subtitle')}
      footer={
        <>
          <Button
            variant="ghost"
            icon={<Trash2 />}
            disabled={isBusy || !storedIcon}
            onClick={() => void save('')}
            className="mr-auto text-danger"
          >
            {t('noteIcon.remove')}
          </Button>
          <DialogActions
            onCancel={onClose}
            type="submit"
            form={formId}
            busy={isSaving}
            disabled={isLoading || isInvalid || isUnchanged}
          >
            {t(isSaving ? 'noteIcon.saving' : 'common.save')}
          </DialogActions>
        </>
      }
      className="md:max-w-[460px]"
    >
      {isPicture && (
        <div className="mb-3 flex items-center gap-3 rounded-card bg-accent-muted p-3">
          <span className="grid size-12 shrink-0 place-items-center rounded-card border border-line bg-bg text-[32px] leading-none">
            <IconText text={icon} />
          </span>
          <div className="min-w-0">
            <p className="flex items-center gap-1.5 font-medium">
              <Image className="size-3.5 text-tertiary" />
              {t('noteIcon.picture')}
            </p>
            <p className="mt-0.5 text-sm text-tertiary">{t('noteIcon.pictureHint')}</p>
          </div>
        </div>
      )}
      <div className="grid grid-cols-8 gap-1 sm:grid-cols-10">
        {noteIconPresets.map((preset) => (
          <button
            key={preset}
            type="button"
            aria-label={preset}
            aria-pressed={preset === icon}
            disabled={isBusy}
            onClick={() => choose(preset)}
            className={clsx(
              'grid aspect-square place-items-center rounded-button text-xl disabled:opacity-50',
              preset === icon ? 'bg-active ring-1 ring-accent ring-inset' : 'hover:bg-hover',
            )}
          >
            {preset}
          </button>
        ))}
      </div>
      <form id={formId} onSubmit={submit} className="mt-4">
        <TextField
          ref={field}
          label={t('noteIcon.custom')}
          value={isPicture ? '' : value}
          placeholder={t('noteIcon.placeholder')}
          disabled={isBusy}
          aria-invalid={isInvalid || error !== ''}
          onChange={choose}
        />
        <ErrorLine text={isInvalid ? t('noteIcon.invalid', { longestIcon: maxIconLength }) : error} className="mt-2" />
      </form>
    </Dialog>
  )
}
