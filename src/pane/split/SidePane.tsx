/*
 * Edits a note beside the main editor, with a controller bound to the side pane's part of the
 * store. The controller feeds the notice and the body, and a summary of its state goes up to the
 * header, which is rendered by the parent. In return the parent passes down its read-only switch
 * and an element for this note's buttons.
 */
import { Eye } from 'lucide-react'
import { useEffect } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { sidePane } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { useNoteController } from '../controller'
import { NoteBody } from '../NoteBody'
import { NoteNotice } from '../NoteNotice'
import { useNoteActions } from '../noteActions'
import '../texts'

export interface SideState {
  isSaving: boolean
  /** Read-only because of a lock, the trash or missing permissions, regardless of the header's switch. */
  isProtected: boolean
  /**
   * Kept apart from isProtected because the header can lift it with unlockHere, whereas
   * isProtected disables the switch.
   */
  isOpenLocked: boolean
  unlockHere(): void
}

interface SidePaneProps {
  isReference: boolean
  /** Element in the header for buttons of this note. */
  slot: HTMLElement | null
  /**
   * Should keep its identity between renders, since a new function makes the effect report again.
   */
  onChange(state: SideState): void
}

/** An editable note beside the main editor. */
export function SidePane({ isReference, slot, onChange }: SidePaneProps) {
  const { t } = useTranslation()
  const controller = useNoteController(sidePane)
  const actions = useNoteActions(controller)
  const { note, isSaving, isOpenLocked, isWritable, unlockHere } = controller
  // Without a note the lock and trash checks are false, leaving the writable flag to decide.
  const isProtected = !isWritable || !!note?.isLocked || !!note?.isTrashed
  // Reported after rendering, because the parent keeps it in state and must not be updated while
  // this component renders.
  useEffect(
    () => onChange({ isSaving, isProtected, isOpenLocked, unlockHere }),
    [onChange, isSaving, isProtected, isOpenLocked, unlockHere],
  )

  // Comes after the hooks, which must run in the same order on each render.
  if (!note) return null
  return (
    <>
      {slot &&
        controller.isHtml &&
        !controller.isHtmlView &&
        createPortal(
          <IconButton
            label={t('editor.htmlPreview.switchToPreview')}
            title={t('editor.htmlPreview.switchToPreviewTooltip')}
            onClick={controller.toggleHtmlView}
          >
            <Eye />
          </IconButton>,
          slot,
        )}
      <NoteNotice note={note} controller={controller} actions={actions} />
      <NoteBody note={note} controller={controller} editable={controller.isEditable && !isReference} />
    </>
  )
}
