import { MessageSquarePlus, MessageSquareText } from 'lucide-react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { MountedEditor } from '@/editor/focusedEditor'
import type { SelectionToolProps } from '@/editor/ui/selectionSlot'
import { findShownNote, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { canCommentOnNote } from './anchor'
import { openInlineComments } from './openComments'
import { anchorOfSelection, type PendingSelectionComment } from './selection'
import './texts'

/** The last button of the bars over selected text. */
export function AddCommentButton({ editor, Button }: SelectionToolProps) {
  const { t } = useTranslation()
  const mayComment = useAppValue((state) => canCommentOnNote(findShownNote(state, editor.noteId)))
  if (!mayComment) return null
  return (
    <Button
      title={t('comments.addInline')}
      data-inline-comment-ui
      data-inline-comment-tooltip-proxy
      onClick={() => annotateSelection(editor)}
    >
      <MessageSquarePlus />
    </Button>
  )
}

function annotateSelection(editor: MountedEditor): void {
  const anchor = anchorOfSelection(editor)
  if (anchor) openInlineComments({ noteId: editor.noteId, anchor })
}

/** Beside a selection that has no bar, as in a note that its reader may comment on but not change. */
export function AddCommentShell({ pending }: { pending: PendingSelectionComment }) {
  const { t } = useTranslation()
  const { note, anchor, top, left } = pending
  return createPortal(
    <div
      role="toolbar"
      data-inline-comment-ui
      data-inline-comment-tooltip-fallback
      // The selection stays.
      onMouseDown={(event) => event.preventDefault()}
      style={{ top, left }}
      className="ui-panel fixed z-popover animate-fade-in p-1"
    >
      <IconButton
        size="md"
        label={t('comments.addInline')}
        onClick={() => openInlineComments({ noteId: note.id, noteTitle: note.title, anchor })}
      >
        <MessageSquarePlus />
      </IconButton>
    </div>,
    document.body,
  )
}

interface ShowCommentShellProps {
  /** Where the passage was tapped. */
  top: number
  left: number
  onShow(): void
}

/** Below the finger, beside the caret that it has set. */
export function ShowCommentShell({ top, left, onShow }: ShowCommentShellProps) {
  const { t } = useTranslation()
  const room = 96
  return createPortal(
    <div
      role="toolbar"
      data-inline-comment-ui
      // The caret stays.
      onMouseDown={(event) => event.preventDefault()}
      style={{ top: Math.min(top + 28, innerHeight - room), left: Math.min(left, innerWidth - room) }}
      className="ui-panel fixed z-popover animate-fade-in p-1"
    >
      <IconButton size="lg" label={t('comments.show')} onClick={onShow}>
        <MessageSquareText />
      </IconButton>
    </div>,
    document.body,
  )
}
