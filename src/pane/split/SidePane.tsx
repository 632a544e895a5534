import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { sidePlace } from '@/shell/store'
import { useNoteController } from '../controller'
import { NoteBody } from '../NoteBody'
import { NoteNotice } from '../NoteNotice'
import { useNoteActions } from '../noteActions'

/** What the pane's header has to know of the note below it. */
export interface SideState {
  isSaving: boolean
  /** By a lock, the trash or the reader's rights, whatever the header's switch says. */
  isClosed: boolean
  isOpenLocked: boolean
  unlockHere(): void
}

/** A note beside the open one, written in and saved like that. */
export function SidePane({ isReference, onChange }: { isReference: boolean; onChange(state: SideState): void }) {
  const { t } = useTranslation()
  const controller = useNoteController(sidePlace)
  const actions = useNoteActions(controller)
  const { note, isSaving, isOpenLocked, isWritable, unlockHere } = controller
  const isClosed = !isWritable || !!note?.isLocked || !!note?.isTrashed
  useEffect(
    () => onChange({ isSaving, isClosed, isOpenLocked, unlockHere }),
    [onChange, isSaving, isClosed, isOpenLocked, unlockHere],
  )
  if (!note) return null
  return (
    <>
      {controller.isTextUnkept && (
        <p role="alert" className="shrink-0 bg-danger-muted px-5 py-2 text-danger max-md:px-4">
          {t('fixed.pane.textNotKept')}
        </p>
      )}
      <NoteNotice {...{ note, controller, actions }} />
      <NoteBody {...{ note, controller }} editable={controller.isEditable && !isReference} />
    </>
  )
}
