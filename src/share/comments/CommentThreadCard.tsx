import clsx from 'clsx'
import { CircleCheck, Reply, RotateCcw, Trash2 } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { NoteComment } from '@/api/routes/sharing'
import { RelativeTime } from '@/notes/RelativeTime'
import { IconButton, type IconButtonProps } from '@/ui/IconButton'
import { parseCommentAnchor, readableQuote, shortenCommentQuote } from './anchor'
import { formatCommentAge } from './commentAge'
import './texts'

/** Must be stable between renders, since cards are memoized. */
export interface ThreadActions {
  activate(comment: NoteComment): void
  reply(comment: NoteComment): void
  remove(comment: NoteComment): void
  toggleResolved(comment: NoteComment): void
}

interface CommentThreadCardProps {
  comment: NoteComment
  replies: readonly NoteComment[]
  isActive: boolean
  userId: string | null
  mayComment: boolean
  mayManage: boolean
  actions: ThreadActions
}

export const CommentThreadCard = memo(function CommentThreadCard({
  comment,
  replies,
  isActive,
  userId,
  mayComment,
  mayManage,
  actions,
}: CommentThreadCardProps) {
  const { t } = useTranslation()
  const isResolved = !!comment.isResolved
  const mayDelete = ({ userId: author }: NoteComment) => mayManage || (author !== null && author === userId)
  return (
    <li
      data-comment-thread-id={comment.id}
      className={clsx(
        'ui-host rounded-card border px-[11px] pt-2.5 pb-[11px]',
        isActive ? 'border-accent bg-elevated' : 'border-transparent',
        isResolved && 'opacity-65',
      )}
    >
      <Quote comment={comment} isActive={isActive} onClick={() => actions.activate(comment)} />
      <div className="flex min-h-6 items-center gap-2">
        <span
          aria-hidden
          className={clsx(
            'grid size-[22px] flex-none place-items-center rounded-full font-semibold text-xs',
            comment.isGuest
              ? 'bg-hover text-secondary ring-1 ring-line ring-inset'
              : 'bg-accent-muted text-accent-strong',
          )}
        >
          {(Array.from(comment.displayName || comment.username)[0] ?? '?').toUpperCase()}
        </span>
        <Author comment={comment} />
        <Tools isShown={isActive}>
          {mayManage && (
            <Tool
              label={t(isResolved ? 'comments.reopen' : 'comments.resolve')}
              onClick={() => actions.toggleResolved(comment)}
            >
              {isResolved ? <RotateCcw /> : <CircleCheck />}
            </Tool>
          )}
          {mayComment && (
            <Tool label={t('comments.reply')} onClick={() => actions.reply(comment)}>
              <Reply />
            </Tool>
          )}
          {mayDelete(comment) && (
            <Tool label={t('common.delete')} onClick={() => actions.remove(comment)}>
              <Trash2 />
            </Tool>
          )}
        </Tools>
      </div>
      <CommentText className="mt-0.5 ml-[30px]">{comment.content}</CommentText>
      {replies.length > 0 && (
        <ul className="ml-[30px]">
          {replies.map((reply) => (
            <li key={reply.id} className="mt-[9px] border-line-strong border-l pl-[11px]">
              <div className="flex min-h-5 items-center gap-2">
                <Author comment={reply} />
                {mayDelete(reply) && (
                  <Tools isShown={isActive}>
                    <Tool label={t('comments.deleteReply')} onClick={() => actions.remove(reply)}>
                      <Trash2 />
                    </Tool>
                  </Tools>
                )}
              </div>
              <CommentText>{reply.content}</CommentText>
            </li>
          ))}
        </ul>
      )}
    </li>
  )
})

function Quote({ comment, isActive, onClick }: { comment: NoteComment; isActive: boolean; onClick(): void }) {
  const anchor = parseCommentAnchor(comment.anchorData)
  if (!anchor) return null
  return (
    <button
      type="button"
      title={readableQuote(anchor)}
      onClick={onClick}
      className={clsx(
        'mb-2 block w-full truncate border-l-2 pl-[9px] text-left text-sm text-tertiary hover:text-primary max-md:py-1',
        isActive ? 'border-star' : 'border-star/60',
      )}
    >
      {shortenCommentQuote(anchor, 140)}
    </button>
  )
}

function Author({ comment }: { comment: NoteComment }) {
  const { t } = useTranslation()
  return (
    <span className="flex min-w-0 flex-1 items-baseline gap-2">
      <b className="truncate font-semibold">{comment.displayName || comment.username || t('comments.anonymous')}</b>
      <time className="flex-none text-quaternary text-xs tabular-nums">
        <RelativeTime value={comment.createdAt} format={formatCommentAge} />
      </time>
    </span>
  )
}

/** Shown on the active, hovered or focused thread, and always on touch screens. */
function Tools({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  return (
    <span className={clsx('flex flex-none gap-0.5 pointer-coarse:-my-1.5', !isShown && 'ui-tools')}>{children}</span>
  )
}

function Tool(props: IconButtonProps) {
  return <IconButton {...props} className="pointer-coarse:size-9! [&_svg]:size-3.5 pointer-coarse:[&_svg]:size-4" />
}

function CommentText({ className, children }: { className?: string; children: string }) {
  return (
    <p className={clsx('whitespace-pre-wrap break-words leading-5 max-md:text-md max-md:leading-[21px]', className)}>
      {children}
    </p>
  )
}
