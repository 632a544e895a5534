/*
 * Shows the comment threads of the current note beside its text and ties them to the passages they
 * refer to. An open request, a press on a commented passage or a thread card sets the active
 * thread, which both the highlights and the list read. Threads, drafts and sending go through
 * `conversations`, addressed by note id; the component itself holds only view state: whether it is
 * open, which thread is active, and where the focus goes afterwards. It keeps its effects and
 * listeners while hidden, and then renders a small popover at most.
 */
import { FileX, Lock, MessageSquareText, X } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { fillSelectionSlot } from '@/editor/ui/selectionSlot'
import { messageOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { isCommentPanelDocked } from '@/shell/commentPanelDocked'
import { toast } from '@/shell/feedback'
import { findShownNote, useAppSnapshot, useAppValue, viewsWithEditor } from '@/shell/store'
import { EmptyState } from '@/ui/EmptyState'
import { continueTyping } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { captureFocus, returnFocus } from '@/ui/returnFocus'
import { useIsPhone } from '@/ui/useIsPhone'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { AddCommentButton, AddCommentPopover, ShowCommentPopover } from './AddCommentButton'
import { canCommentOnNote, canManageNoteComments, parseCommentAnchor } from './anchor'
import { CommentComposer } from './CommentComposer'
import { CommentList } from './CommentList'
import type { ThreadActions } from './CommentThreadCard'
import { emptyDraft, isCountKnown } from './conversations'
import { commentAtPoint, revealCommentAnchor } from './highlights'
import type { InlineCommentOpenRequest } from './openComments'
import { deleteComment, sendComment, toggleResolved } from './threadActions'
import { useCommentedNote } from './useCommentedNote'
import { useConversation } from './useConversation'
import { useHighlights } from './useHighlights'
import { useSelectionComment } from './useSelectionComment'
import './texts'

/** The comments of the open note: a column beside it, and highlights in its text. */
export function InlineCommentPanel({ request }: { request: InlineCommentOpenRequest | null }) {
  const { t } = useTranslation()
  const getState = useAppSnapshot()
  // A change of view mode hides the panel through `isShown` but leaves `isOpen` as it is, so the
  // panel comes back with the editor.
  const hasEditor = useAppValue(({ viewMode }) => viewsWithEditor.includes(viewMode))
  const { note, chooseNote } = useCommentedNote()
  const noteId = note?.id
  const [isOpen, setOpen] = useState(false)
  const [activeId, setActiveId] = useState<string | null>(null)
  const { conversations, conversation } = useConversation(noteId, isOpen)
  // Belongs to the latest open request. A ref is enough because nothing rendered depends on it.
  const onClose = useRef<(() => void) | undefined>(undefined)
  const previousFocus = useRef<HTMLElement | null>(null)
  const panel = useRef<HTMLElement>(null)
  const composer = useRef<HTMLTextAreaElement>(null)
  const titleId = useId()
  const isPhone = useIsPhone()
  // Has to agree with the `max-lg:` classes of the `<aside>`, which lay the panel over the note
  // instead of beside it.
  const coversNote = useMediaQuery('(max-width: 1023px)')
  const selectionComment = useSelectionComment()
  /** On phones, the panel covers the text, so a tap on a passage shows a button instead of opening the panel. */
  const [tappedPassage, setTappedPassage] = useState<{ id: string; top: number; left: number } | null>(null)
  // Called in the closed state too, so that a passage can be pressed to open its thread.
  useHighlights(noteId, conversation.comments, activeId)
  useEffect(() => fillSelectionSlot(AddCommentButton), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note has other threads
  useEffect(() => setActiveId(null), [noteId])

  // Passed as an initializer, not called here: React keeps the one tracker for later renders, so
  // that successive requests are compared with each other.
  const [beginRequest] = useState(trackLatestRequest)
  // An effect event sees the current `isOpen` and state, while the effect that calls it runs only
  // for a new `request`. The panel opens before the note is there, so a slow response doesn't
  // delay it.
  const open = useEffectEvent(async ({ noteId: id, anchor, ...rest }: InlineCommentOpenRequest) => {
    onClose.current = rest.onClose
    // Only on the way from closed to open. A second request would otherwise record an element
    // inside the panel as the place to return to.
    if (!isOpen) previousFocus.current = captureFocus()
    setOpen(true)
    const passage = parseCommentAnchor(anchor)
    // Uses the requested id, since `noteId` may still be that of the previous note. A comment on a
    // passage starts a thread, so a reply that was begun is no longer one.
    if (passage) conversations.updateDraft(id, { anchor: passage, replyTo: null })
    // If note A is requested, then B, and A's response comes last, `isLatest()` is false for A: B
    // stays chosen, and a failure of A shows no message.
    const isLatest = beginRequest()
    try {
      // A note that the app state already holds needs no request.
      const requestedNote = findShownNote(getState(), id) ?? (await api.getNote(id))
      if (isLatest()) chooseNote(requestedNote)
    } catch (error) {
      if (isLatest()) toast.error(messageOf(error, t('comments.openFailed')))
    }
    // After the menu that opened the panel has returned the focus to its button.
    setTimeout(() => composer.current?.focus(), 120)
  })

  // Compares `request` by identity. Asking for the same note twice works because each event
  // arrives here as a new object.
  useEffect(() => {
    if (request) void open(request)
  }, [request])

  const close = () => {
    setOpen(false)
    setActiveId(null)
    // Unsent text stays with its note. An anchor without text is dropped.
    if (noteId && !conversation.draft.text.trim()) conversations.updateDraft(noteId, emptyDraft)
    // Taken out before the call, so a callback that leads to another `close` doesn't run twice.
    const onClosed = onClose.current
    onClose.current = undefined
    onClosed?.()
  }

  // Without the check, a close event while the panel is closed would still run `close` and drop
  // the anchor of a draft without text.
  const onCloseRequest = useEffectEvent(() => {
    if (isOpen) close()
  })

  useEffect(() => on('sorna:inline-comments:close', () => onCloseRequest()), [])
  const isShown = isOpen && hasEditor
  useLayer(isShown, close, coversNote ? undefined : 'page')
  useEffect(() => {
    // Docked means shown beside the note. The cleanup also resets the flag when the panel unmounts
    // while shown.
    isCommentPanelDocked.set(isShown && !coversNote)
    return () => isCommentPanelDocked.set(false)
  }, [isShown, coversNote])
  useEffect(() => {
    // Depends on `isShown` rather than sitting in `close`, so that the focus also returns when a
    // change of view mode hides the panel.
    if (!isShown) returnFocus(previousFocus.current)
  }, [isShown])

  // Decides what a press means: open the thread at that point, offer a button for it on phones, or
  // just remove such a button.
  const onPassagePressed = useEffectEvent(({ target, button, clientX, clientY }: PointerEvent) => {
    // Presses in the panel itself must not change the active thread or the button.
    if (!(target instanceof Element) || target.closest('[data-inline-comment-ui]')) return
    // Dragging over a commented passage to select it also ends in `pointerup`, but shouldn't open
    // the thread.
    const isSelecting = getSelection()?.isCollapsed === false
    // `button` is 0 for the main mouse button and for touch.
    const id = button === 0 && !isSelecting ? commentAtPoint(clientX, clientY, target) : null
    // Only editable text gets the button, because a tap there may just be meant to place the
    // cursor. In text that can't be edited, the thread opens at once.
    const showsButton = id !== null && isPhone && target.closest('[contenteditable="true"]') !== null
    // A press anywhere else on the page gives null here and so removes the button of an earlier
    // tap.
    setTappedPassage(showsButton ? { id, top: clientY, left: clientX } : null)
    if (id && !showsButton) showThread(id)
  })

  const showThread = (id: string) => {
    setTappedPassage(null)
    setActiveId(id)
    setOpen(true)
    // When the panel was closed, its cards don't exist until React has rendered, so the search for
    // the card has to wait.
    setTimeout(() => {
      // The id becomes part of a selector, where unescaped special characters would make
      // `querySelector` throw.
      const card = panel.current?.querySelector(`[data-comment-thread-id="${CSS.escape(id)}"]`)
      card?.scrollIntoView({ block: 'center', behavior: 'smooth' })
    }, 80)
  }

  useEffect(() => {
    // At `pointerup`, the browser hasn't updated the selection yet.
    const onPointerUp = (event: PointerEvent) => setTimeout(() => onPassagePressed(event))
    document.addEventListener('pointerup', onPointerUp)
    return () => document.removeEventListener('pointerup', onPointerUp)
  }, [])

  const actions = useMemo(
    (): ThreadActions => ({
      activate: (comment) => {
        if (!noteId) return
        setActiveId(comment.id)
        // The active thread is set first, so its card is marked even if the passage can't be
        // shown.
        const outcome = revealCommentAnchor(noteId, comment)
        if (outcome === 'gone') toast.warning(t('comments.passageGone'))
        else if (outcome === 'hidden') toast.info(t('comments.passageHidden'))
        // On phones, the panel covers the passage.
        else if (isPhone) setOpen(false)
      },
      reply: (comment) => {
        // The reverse of what `open` does: a draft either replies to a thread or refers to a
        // passage, so setting one clears the other.
        if (noteId) conversations.updateDraft(noteId, { replyTo: comment.id, anchor: null })
        composer.current?.focus()
      },
      remove: (comment) => void (noteId && deleteComment(conversations, noteId, comment)),
      toggleResolved: (comment) => void (noteId && toggleResolved(conversations, noteId, comment)),
    }),
    [conversations, noteId, isPhone, t],
  )

  // `send` keeps the `noteId` of the render it was created in. After its `await`, this ref tells
  // which note is shown by then.
  const currentNoteId = useRef(noteId)
  useEffect(() => {
    currentNoteId.current = noteId
  }, [noteId])

  const send = async () => {
    if (!noteId) return
    continueTyping(composer.current)
    const created = await sendComment(conversations, noteId)
    // A reply leaves the active thread alone. If the user has moved on to another note meanwhile,
    // the new id would match none of the threads there.
    if (created && !created.parentId && currentNoteId.current === noteId) setActiveId(created.id)
  }

  // A tapped passage takes precedence over a selection, so one popover at most is shown.
  if (!isShown) {
    if (tappedPassage) return <ShowCommentPopover {...tappedPassage} onShow={() => showThread(tappedPassage.id)} />
    return selectionComment && <AddCommentPopover pending={selectionComment} />
  }
  const mayComment = canCommentOnNote(note)
  // Counts threads, not comments: an open thread with three replies and a resolved one give 1.
  const unresolved = conversation.comments.filter(({ parentId, isResolved }) => !parentId && !isResolved).length
  return (
    <div data-inline-comment-ui className="contents">
      {selectionComment && <AddCommentPopover pending={selectionComment} />}
      <button
        type="button"
        tabIndex={-1}
        aria-label={t('comments.closePanel')}
        onClick={close}
        className="fixed inset-0 z-drawer bg-backdrop max-md:hidden lg:hidden"
      />
      <aside
        ref={panel}
        aria-labelledby={titleId}
        className="sorna-inline-comment-panel flex w-[390px] flex-none flex-col border-line border-l bg-surface max-lg:fixed max-lg:inset-y-0 max-lg:right-0 max-lg:z-drawer max-lg:shadow-floating max-md:w-full max-md:border-l-0 max-md:bg-bg max-md:pt-(--safe-area-top,0px)"
      >
        <header className="flex items-start gap-2 pt-3 pr-2.5 pb-2 pl-5 max-md:pr-1.5 max-md:pl-[18px]">
          <MessageSquareText className="mt-[3px] size-[15px] flex-none text-tertiary" />
          <div className="min-w-0 flex-1">
            <h2 id={titleId} className="font-semibold text-md">
              {t('comments.title')}
            </h2>
            <p className="flex text-sm text-tertiary">
              <span className="truncate">{note && (note.title || t('comments.thisNote'))}</span>
              {note && isCountKnown(conversation) && (
                <span className="flex-none whitespace-pre"> · {t('comments.unresolved', { count: unresolved })}</span>
              )}
            </p>
          </div>
          <IconButton size={isPhone ? 'lg' : 'md'} label={t('common.close')} onClick={close}>
            <X />
          </IconButton>
        </header>
        {noteId ? (
          <>
            <CommentList
              conversation={conversation}
              activeId={activeId}
              mayComment={mayComment}
              actions={actions}
              mayManage={canManageNoteComments(note)}
              isMarkdown={note?.contentFormat === 'markdown'}
              onRetry={() => void conversations.open(noteId).catch(() => {})}
            />
            <footer className="flex-none border-line border-t px-4 pt-2.5 pb-[max(16px,var(--safe-area-bottom,0px))]">
              {mayComment ? (
                <CommentComposer
                  key={noteId}
                  ref={composer}
                  conversation={conversation}
                  onChange={(fields) => conversations.updateDraft(noteId, { ...fields, noteTitle: note?.title })}
                  onSend={send}
                />
              ) : (
                <p className="flex items-center gap-2 text-sm text-tertiary">
                  <Lock className="size-3.5" />
                  {t('comments.readOnly')}
                </p>
              )}
            </footer>
          </>
        ) : (
          // The note may have been moved to the trash while the panel was open.
          <EmptyState icon={<FileX />} title={t('comments.noNote')} description={t('comments.noNoteHint')} />
        )}
      </aside>
    </div>
  )
}
