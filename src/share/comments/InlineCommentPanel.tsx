import './texts'
import clsx from 'clsx'
import { CloudOff, Lock, MessageSquareText, X } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { NoteComment } from '@/api/routes/sharing'
import { getTokenUserId } from '@/api/session'
import { fillSelectionSlot } from '@/editor/ui/selectionSlot'
import { useValue } from '@/editor/viewState/value'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { findShownNote, useAppSnapshot, useAppValue } from '@/shell/store'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { ScrollArea } from '@/ui/ScrollArea'
import { Spinner } from '@/ui/Spinner'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { AddCommentButton, AddCommentShell } from './AddCommentButton'
import { canCommentOnNote, canManageNoteComments, parseCommentAnchor } from './anchor'
import { CommentComposer } from './CommentComposer'
import { CommentThreadCard, type ThreadActions } from './CommentThreadCard'
import { createConversations, emptyConversation } from './conversations'
import { commentAtPoint, revealCommentAnchor } from './highlights'
import type { InlineCommentOpenRequest } from './openComments'
import { useCommentedNote } from './useCommentedNote'
import { useHighlights } from './useHighlights'
import { useSelectionOffer } from './useSelectionOffer'

const pollInterval = 10_000
/** Nobody waits for highlights, and whoever looks through notes passes many. */
const quietDelay = 400

/** The comments of the note on screen: in a column of their own, and as highlights in its text. */
export function InlineCommentPanel({ request }: { request: InlineCommentOpenRequest | null }) {
  const { t } = useTranslation()
  const getState = useAppSnapshot()
  const { note, choose } = useCommentedNote()
  const [conversations] = useState(createConversations)
  const noteId = note?.id
  const conversation = useValue(conversations.all).get(noteId ?? '') ?? emptyConversation
  const { comments } = conversation
  const [isOpen, setOpen] = useState(false)
  const [activeId, setActiveId] = useState<string | null>(null)
  const [isResolvedShown, setResolvedShown] = useState(false)
  const onClose = useRef<(() => void) | undefined>(undefined)
  const panel = useRef<HTMLElement>(null)
  const composer = useRef<HTMLTextAreaElement>(null)
  const titleId = useId()
  // Beside a note there is room; over it, the panel is a layer.
  const isLayer = useMediaQuery('(max-width: 1023px)')
  const isPhone = useMediaQuery('(max-width: 767px)')
  // The views that show notes. Elsewhere the panel waits until they come back.
  const isWithNotes = useAppValue(({ viewMode }) => ['all', 'notebook', 'favorites', 'tag', 'trash'].includes(viewMode))
  const offer = useSelectionOffer()
  useHighlights(noteId, comments, activeId)
  useEffect(() => fillSelectionSlot(AddCommentButton), [])

  /** Only the open panel speaks of failures: the note itself reads well without its comments. */
  const load = useEffectEvent(async (id: string, isQuiet: boolean) => {
    try {
      await conversations.load(id)
    } catch (error) {
      if (!isQuiet && isOpen && id === noteId) toast.error(failureText(error, t('comments.loadFailed')))
    }
  })
  useEffect(() => {
    setActiveId(null)
    if (!noteId) return
    const timer = setTimeout(() => void load(noteId, false), isOpenNow.current ? 0 : quietDelay)
    return () => clearTimeout(timer)
  }, [noteId])
  const isOpenNow = useRef(isOpen)
  useEffect(() => {
    isOpenNow.current = isOpen
    if (!isOpen || !noteId) return
    const poll = () => void load(noteId, true)
    const timer = setInterval(poll, pollInterval)
    window.addEventListener('focus', poll)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', poll)
    }
  }, [isOpen, noteId])

  const [askNote] = useState(latest)
  const answer = useEffectEvent(async ({ noteId: id, anchor, ...rest }: InlineCommentOpenRequest) => {
    onClose.current = rest.onClose
    setOpen(true)
    const isLatest = askNote()
    const passage = parseCommentAnchor(anchor)
    if (passage) conversations.write(id, { anchor: passage, replyTo: null })
    try {
      const asked = findShownNote(getState(), id) ?? (await api.getNote(id))
      if (!isLatest()) return
      choose(asked)
      void load(id, false)
    } catch (error) {
      if (isLatest()) toast.error(failureText(error, t('comments.openFailed')))
    }
    setTimeout(() => composer.current?.focus(), 120)
  })
  useEffect(() => {
    if (request) void answer(request)
  }, [request])

  const close = () => {
    setOpen(false)
    setActiveId(null)
    // What was written stays with its note; a passage without a word about it was a change of mind.
    if (noteId && !conversation.draft.text.trim())
      conversations.write(noteId, { text: '', anchor: null, replyTo: null })
    const closed = onClose.current
    onClose.current = undefined
    closed?.()
  }
  const closeAsked = useEffectEvent(() => isOpen && close())
  useEffect(() => on('sorna:inline-comments:close', () => void closeAsked()), [])
  const isShown = isOpen && isWithNotes
  useLayer(isShown, close, isLayer ? undefined : 'page')

  const showThread = (id: string) => {
    setActiveId(id)
    setOpen(true)
    setTimeout(() => {
      const card = panel.current?.querySelector(`[data-comment-thread-id="${CSS.escape(id)}"]`)
      card?.scrollIntoView({ block: 'center', behavior: 'smooth' })
    }, 80)
  }
  const passagePressed = useEffectEvent(({ target, button, clientX, clientY }: PointerEvent) => {
    if (button !== 0 || !(target instanceof Node) || window.getSelection()?.isCollapsed === false) return
    const id = commentAtPoint(clientX, clientY, target)
    if (id) showThread(id)
  })
  useEffect(() => {
    const pressed = (event: PointerEvent) => passagePressed(event)
    document.addEventListener('pointerup', pressed)
    return () => document.removeEventListener('pointerup', pressed)
  }, [])

  const attempt = async (work: () => Promise<unknown>, failure: string) => {
    try {
      await work()
    } catch (error) {
      toast.error(failureText(error, failure))
    }
  }
  const latestActions = useRef<ThreadActions>(null as never)
  latestActions.current = {
    activate(comment) {
      setActiveId(comment.id)
      if (!noteId) return
      const isFound = revealCommentAnchor(noteId, comment)
      if (!isFound) toast.warning(t('comments.passageGone'))
      // On a phone the panel covers the passage.
      else if (isPhone) setOpen(false)
    },
    reply(comment) {
      if (!noteId) return
      conversations.write(noteId, { replyTo: comment.id, anchor: null })
      composer.current?.focus()
    },
    remove: (comment) =>
      void attempt(async () => {
        if (!noteId) return
        const replies = comments.filter(({ parentId }) => parentId === comment.id).length
        const isMeant =
          replies === 0 ||
          (await showConfirmDialog({
            title: t('comments.deleteThread'),
            description: t('comments.deleteThreadText', { count: replies }),
            confirmText: t('comments.delete'),
            danger: true,
          }))
        if (!isMeant) return
        await conversations.remove(noteId, comment.id)
        setActiveId((active) => (active === comment.id ? null : active))
        toast.success(t('comments.deleted'))
      }, t('comments.deleteFailed')),
    toggleResolved: (comment) =>
      void attempt(async () => noteId && conversations.toggleResolved(noteId, comment.id), t('comments.resolveFailed')),
  }
  const [actions] = useState<ThreadActions>(() => ({
    activate: (comment) => latestActions.current.activate(comment),
    reply: (comment) => latestActions.current.reply(comment),
    remove: (comment) => latestActions.current.remove(comment),
    toggleResolved: (comment) => latestActions.current.toggleResolved(comment),
  }))

  const mayComment = canCommentOnNote(note)
  const send = () =>
    attempt(async () => {
      const created = noteId && mayComment && (await conversations.send(noteId))
      if (!created) return
      if (!created.parentId && noteId === currentId.current) setActiveId(created.id)
      toast.success(
        t(
          created.parentId
            ? 'comments.replySent'
            : created.anchorData
              ? 'comments.annotationAdded'
              : 'comments.commentAdded',
        ),
      )
    }, t('comments.sendFailed'))
  const currentId = useRef(noteId)
  currentId.current = noteId

  const threads = useMemo(() => groupThreads(comments), [comments])
  if (!isShown) return offer && <AddCommentShell pending={offer} />

  const listed = threads.filter(({ comment }) => isResolvedShown || !comment.isResolved)
  const unresolved = threads.filter(({ comment }) => !comment.isResolved).length
  return (
    <div data-inline-comment-ui className="contents">
      {offer && <AddCommentShell pending={offer} />}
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
        className={clsx(
          'sorna-inline-comment-panel flex w-[390px] flex-none flex-col border-line border-l bg-surface',
          'max-lg:fixed max-lg:inset-y-0 max-lg:right-0 max-lg:z-drawer max-lg:shadow-floating',
          'max-md:w-full max-md:border-l-0 max-md:bg-bg max-md:pt-(--safe-area-top,0px) max-md:pb-(--keyboard-height,0px)',
        )}
      >
        <header className="flex items-start gap-2 pt-3 pr-2.5 pb-2 pl-5 max-md:pr-1.5 max-md:pl-[18px]">
          <MessageSquareText aria-hidden className="mt-[3px] size-[15px] flex-none text-tertiary" />
          <div className="min-w-0 flex-1">
            <h2 id={titleId} className="font-semibold text-md">
              {t('comments.title')}
            </h2>
            <p className="flex text-sm text-tertiary">
              <span className="truncate">{note?.title || t('comments.thisNote')}</span>
              <span className="flex-none whitespace-pre"> · {t('comments.unresolved', { count: unresolved })}</span>
            </p>
          </div>
          <IconButton size={isPhone ? 'lg' : 'md'} label={t('comments.close')} onClick={close}>
            <X />
          </IconButton>
        </header>
        <div className="mx-5 flex h-[34px] flex-none items-center justify-between border-line border-t text-sm text-tertiary max-md:mx-[18px] max-md:h-[42px]">
          <span className="tabular-nums">{t('comments.discussions', { count: threads.length })}</span>
          <Checkbox checked={isResolvedShown} onCheckedChange={setResolvedShown} label={t('comments.showResolved')} />
        </div>
        <ScrollArea className="min-h-0 flex-1">
          {listed.length > 0 ? (
            <ul className="flex flex-col gap-1 px-2 py-0.5 max-md:px-1.5">
              {listed.map(({ comment, replies }) => (
                <CommentThreadCard
                  key={comment.id}
                  isActive={comment.id === activeId}
                  userId={getTokenUserId()}
                  mayManage={canManageNoteComments(note)}
                  {...{ comment, replies, mayComment, actions }}
                />
              ))}
            </ul>
          ) : conversation.isLoading && conversation.state !== 'known' ? (
            <div className="grid place-items-center p-10 text-tertiary">
              <Spinner label={t('comments.loading')} className="size-5" />
            </div>
          ) : conversation.state === 'failed' ? (
            <EmptyState
              failed
              icon={<CloudOff />}
              title={t('comments.loadFailed')}
              action={<Button onClick={() => noteId && void load(noteId, false)}>{t('comments.retry')}</Button>}
            />
          ) : (
            <EmptyState icon={<MessageSquareText />} title={t('comments.none')} description={t('comments.noneHint')} />
          )}
        </ScrollArea>
        <footer className="flex-none border-line border-t px-4 pt-2.5 pb-[max(16px,var(--safe-area-bottom,0px))]">
          {noteId && mayComment ? (
            <CommentComposer
              key={noteId}
              ref={composer}
              conversation={conversation}
              onWrite={(fields) => conversations.write(noteId, fields)}
              onSend={send}
            />
          ) : (
            <p className="flex items-center gap-2 text-sm text-tertiary">
              <Lock aria-hidden className="size-3.5" />
              {t('comments.readOnly')}
            </p>
          )}
        </footer>
      </aside>
    </div>
  )
}

interface Thread {
  comment: NoteComment
  replies: readonly NoteComment[]
}

const noReplies: readonly NoteComment[] = []

function groupThreads(comments: readonly NoteComment[]): Thread[] {
  const replies = new Map<string, NoteComment[]>()
  for (const comment of comments) {
    if (comment.parentId) replies.set(comment.parentId, [...(replies.get(comment.parentId) ?? []), comment])
  }
  const threads = comments.filter(({ parentId }) => !parentId)
  return threads.map((comment) => ({ comment, replies: replies.get(comment.id) ?? noReplies }))
}
