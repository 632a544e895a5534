/*
 * Renames one note in a modal form. A non-null note id starts loading the note; until it arrives,
 * the field shows the initial title, is disabled, and a submit does nothing. Afterwards the field
 * shows the typed text or, before any typing, the loaded title. A submit checks for an empty
 * title, a locked note and an unchanged title, in this order, before it sends the rename along
 * with the loaded note. The button and the Enter key both go through the form's submit event.
 */
import { Pencil } from 'lucide-react'
import { type SubmitEvent, useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { isComposing } from '@/lib/isComposing'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { renameNote } from './commands/renameNote'
import './texts'

interface RenameNoteDialogProps {
  /** `null` while the dialog is closed. */
  noteId: string | null
  /** Shown in the field until the note is loaded. */
  initialTitle?: string
  onClose(): void
}

/** Dialog that renames a note. It loads the note's current version first, so that no newer title is overwritten. */
export function RenameNoteDialog({ noteId, initialTitle = '', onClose }: RenameNoteDialogProps) {
  const { t } = useTranslation()
  const { note, isLoading } = useNoteToRename(noteId, initialTitle, onClose)
  // `null` means untouched, so the field follows the loaded title. An empty string is a title the
  // user has cleared, and it must stay empty.
  const [typed, setTyped] = useState<string | null>(null)
  const { isBusy: isSaving, error, setError, send } = useSending()
  const app = useAppActions()
  const getState = useAppSnapshot()
  const field = useRef<HTMLInputElement>(null)
  const formId = useId()

  // biome-ignore lint/correctness/useExhaustiveDependencies: the field is reset for another note
  useEffect(() => {
    setTyped(null)
    setError('')
  }, [noteId, initialTitle])

  // `isLoading` is also true while the dialog is closed, because no note is loaded then.
  const isReady = noteId !== null && !isLoading
  useEffect(() => {
    if (!isReady) return
    const timer = setTimeout(() => field.current?.select())
    return () => clearTimeout(timer)
  }, [isReady])

  // `||` replaces an empty loaded title by the initial one, while `??` keeps a typed empty string.
  const text = typed ?? (note?.title || initialTitle)
  const title = text.trim()
  const isLocked = !!note?.isLocked
  // Compared with the loaded title, not with the text shown: if the loaded title is empty and the
  // field shows the initial title, that title can be saved.
  const isUnchanged = title === (note?.title ?? '').trim()

  const save = (event: SubmitEvent) => {
    event.preventDefault()
    // The disabled button doesn't cover these cases, because Enter requests the submit by itself.
    if (!note || isLoading || isSaving) return
    if (!title) {
      setError(t('notes.rename.empty'))
      field.current?.focus()
    } else if (isLocked) toast.warning(t('notes.rename.locked'))
    else if (isUnchanged) onClose()
    else {
      void send(async () => {
        // A returned failure is thrown, so `onClose` is skipped and the dialog stays open with the
        // typed title.
        const failure = await renameNote({ app, getState }, note, title)
        if (failure !== null) throw new Error(failure)
        onClose()
      })
    }
  }
  return (
    <Dialog
      open={noteId !== null}
      onOpenChange={onClose}
      dismissible={!isSaving}
      size="sm"
      icon={<Pencil />}
      title={t('notes.rename.title')}
      initialFocus={field}
      footer={
        <DialogActions
          onCancel={onClose}
          type="submit"
          form={formId}
          busy={isSaving}
          disabled={!note || !title || isLoading || isUnchanged || isLocked}
        >
          {t(isSaving ? 'common.loading' : 'common.save')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={save}>
        <Input
          ref={field}
          value={text}
          placeholder={t('notes.rename.placeholder')}
          aria-label={t('notes.rename.placeholder')}
          aria-invalid={error !== ''}
          disabled={isLoading || isSaving || isLocked}
          onChange={(event) => {
            setTyped(event.target.value)
            setError('')
          }}
          onKeyDown={(event) => {
            // An Enter that ends an input method's composition belongs to the text and must not
            // submit.
            if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
            // The browser doesn't submit while the button is disabled, and Enter would do nothing.
            event.preventDefault()
            // Unlike `submit()`, `requestSubmit()` fires the submit event, so `save` runs.
            event.currentTarget.form?.requestSubmit()
          }}
        />
        <ErrorLine text={error} className="mt-2" />
        {isLocked && <p className="mt-2 text-sm text-warning">{t('notes.rename.locked')}</p>}
      </form>
    </Dialog>
  )
}

/** Loads the note to rename. Ignores answers that arrive after the dialog was closed or shows another note. */
function useNoteToRename(noteId: string | null, initialTitle: string, onClose: () => void) {
  const [loaded, setLoaded] = useState<{ note: Note; initialTitle: string } | null>(null)
  // Calls the latest `onClose` without being a dependency. Otherwise a parent that passes a new
  // function on each render would restart the load each time.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    setLoaded(null)
    if (!noteId) return
    let isCurrent = true
    api.getNote(noteId).then(
      (note) => isCurrent && setLoaded({ note, initialTitle }),
      (error) => {
        if (!isCurrent) return
        console.error('Failed to load note before rename:', error)
        toast.error(messageOf(error, t('notes.rename.failed')))
        close()
      },
    )
    return () => {
      isCurrent = false
    }
  }, [noteId, initialTitle])

  // Right after a change of `noteId`, this render still sees the previous note, because the effect
  // that drops it runs later. Comparing the ids keeps the old title from showing up for the new
  // note.
  const note = loaded?.note.id === noteId ? loaded.note : null
  return { note, isLoading: note === null }
}
