import { type RefObject, useEffect } from 'react'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import {
  onBlockNavigation,
  type PendingBlockNavigation,
  takePendingBlockNavigation,
} from '../nodes/links/blockNavigation'
import { useValue } from './value'

const ATTEMPTS = 20
const HIGHLIGHT_TIME = 2000

/** Brings the block that a link named into view, as soon as it is drawn. */
export function useBlockNavigation(session: EditorSession, sheet: RefObject<HTMLElement | null>, noteId: string): void {
  const target = useValue(session.blockTarget)

  useEffect(() => {
    const aim = ({ noteId: targetNoteId, blockId, createdAt: timestamp }: PendingBlockNavigation) =>
      session.blockTarget.set({ targetNoteId, blockId, timestamp })
    const pending = takePendingBlockNavigation(noteId)
    if (pending) aim(pending)
    return onBlockNavigation((navigation) => {
      if (navigation?.noteId === noteId) aim(navigation)
    })
  }, [session, noteId])

  useEffect(() => {
    if (target?.targetNoteId !== noteId) return
    let frame = 0
    const look = (attempt: number) => {
      if (!sheet.current) return
      const block = sheet.current.querySelector(`[data-block-id="${CSS.escape(target.blockId)}"]`)
      if (block) {
        block.scrollIntoView({ behavior: 'smooth', block: 'center' })
        block.classList.add('block-link-highlight')
        setTimeout(() => block.classList.remove('block-link-highlight'), HIGHLIGHT_TIME)
        session.blockTarget.set(null)
      } else if (attempt >= ATTEMPTS) {
        toast.info(t('noteLink.blockNotFound'))
        session.blockTarget.set(null)
      } else {
        frame = requestAnimationFrame(() => look(attempt + 1))
      }
    }
    frame = requestAnimationFrame(() => look(1))
    return () => cancelAnimationFrame(frame)
  }, [session, sheet, noteId, target])
}
