/*
 * Takes block navigations for one note, whether requested before the component was mounted or
 * while it is, and stores them in `session.blockTarget`. A second effect reacts to that value and
 * calls `showBlock` once per animation frame until the block exists or the attempts run out.
 * Either way it clears the target, which ends the process.
 */
import { useEffect } from 'react'
import { t } from '@/i18n'
import { useObservableValue } from '@/lib/observableValue'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import {
  onBlockNavigation,
  type PendingBlockNavigation,
  takePendingBlockNavigation,
} from '../nodes/links/blockNavigation'
import { showBlock } from './blockHighlight'
import '../texts'

/**
 * One attempt per frame: at 60 frames per second, about a third of a second.
 */
const maxAttempts = 20

/** Scrolls to the block of an opened link as soon as it is rendered. */
export function useBlockNavigation(session: EditorSession, noteId: string): void {
  const target = useObservableValue(session.blockTarget)

  useEffect(() => {
    const setTarget = ({ noteId: targetNoteId, blockId, createdAt: timestamp }: PendingBlockNavigation) =>
      session.blockTarget.set({ targetNoteId, blockId, timestamp })
    const pending = takePendingBlockNavigation(noteId)
    if (pending) setTarget(pending)
    return onBlockNavigation((navigation) => {
      if (navigation?.noteId === noteId) setTarget(navigation)
    })
  }, [session, noteId])

  useEffect(() => {
    // Also returns here after the target has been set to null.
    if (target?.targetNoteId !== noteId) return
    let frame = 0
    const tryToShow = (attempt: number) => {
      if (!session.editor) return
      if (showBlock(session.editor, target.blockId)) session.blockTarget.set(null)
      else if (attempt >= maxAttempts) {
        toast.info(t('noteLink.blockNotFound'))
        session.blockTarget.set(null)
      } else frame = requestAnimationFrame(() => tryToShow(attempt + 1))
    }
    frame = requestAnimationFrame(() => tryToShow(1))
    // A new target or note cancels the attempts for the previous one.
    return () => cancelAnimationFrame(frame)
  }, [session, noteId, target])
}
