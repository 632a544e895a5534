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

export function AddCommentButton({ editor, Button }: SelectionToolProps) {
  const { t } = useTranslation()
  const mayComment = useAppValue((state) => canCommentOnNote(findShownNote(state, editor.noteId)))
  if (!mayComment) return null
  return (
    <Button
      title={t('comments.addInline')}
      data-inline-comment-ui
      data-inline-comment-tooltip-proxy
      onClick={() => commentOnSelection(editor)}
    >
      <MessageSquarePlus />
    </Button>
  )
}

function commentOnSelection(editor: MountedEditor): void {
  const anchor = anchorOfSelection(editor)
  if (anchor) openInlineComments({ noteId: editor.noteId, anchor })
}

/** A comment button beside the selection, for notes that the user may comment on but not edit. */
export function AddCommentPopover({ pending }: { pending: PendingSelectionComment }) {
  const { t } = useTranslation()
  const { note, anchor, top, left } = pending
  return createPortal(
    <div
      role="toolbar"
      data-inline-comment-ui
      data-inline-comment-tooltip-fallback
      // Keeps the selection.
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

interface ShowCommentPopoverProps {
  /** Position of the tap in the window, in pixels. */
  top: number
  left: number
  onShow(): void
}

/** On phones, opens the thread of the tapped passage. */
export function ShowCommentPopover({ top, left, onShow }: ShowCommentPopoverProps) {
  const { t } = useTranslation()
  const buttonSize = 96
  return createPortal(
    <div
      role="toolbar"
      data-inline-comment-ui
      // Keeps the caret.
      onMouseDown={(event) => event.preventDefault()}
      style={{ top: Math.min(top + 28, innerHeight - buttonSize), left: Math.min(left, innerWidth - buttonSize) }}
      className="ui-panel fixed z-popover animate-fade-in p-1"
    >
      <IconButton size="lg" label={t('comments.show')} onClick={onShow}>
        <MessageSquareText />
      </IconButton>
    </div>,
    document.body,
  )
}
