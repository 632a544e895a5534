import { CloudOff, MessageSquareText } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { NoteComment } from '@/api/routes/sharing'
import { getTokenUserId } from '@/api/session'
import { groupBy } from '@/lib/groupBy'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { EmptyState } from '@/ui/EmptyState'
import { ScrollArea } from '@/ui/ScrollArea'
import { Spinner } from '@/ui/Spinner'
import { CommentThreadCard, type ThreadActions } from './CommentThreadCard'
import { type Conversation, isCountKnown } from './conversations'
import './texts'

interface CommentListProps {
  conversation: Conversation
  activeId: string | null
  mayComment: boolean
  mayManage: boolean
  /** Changes the hint of the empty list: text can't be selected for a comment in a Markdown preview. */
  isMarkdown: boolean
  actions: ThreadActions
  onRetry(): void
}

const noReplies: readonly NoteComment[] = []

/** The threads of a note. A button shows the resolved ones. */
export function CommentList({ conversation, activeId, isMarkdown, onRetry, ...cardProps }: CommentListProps) {
  const { t } = useTranslation()
  const [isResolvedShown, setResolvedShown] = useState(false)
  const { comments, state, isLoading } = conversation
  const threads = useMemo(() => groupThreads(comments), [comments])
  const shownThreads = threads.filter(({ comment }) => isResolvedShown || !comment.isResolved)
  return (
    <>
      <div className="mx-5 flex h-[34px] flex-none items-center justify-between border-line border-t text-sm text-tertiary max-md:mx-[18px] max-md:h-[42px]">
        <span className="tabular-nums">
          {isCountKnown(conversation) && t('comments.discussions', { count: threads.length })}
        </span>
        <Checkbox checked={isResolvedShown} label={t('comments.showResolved')} onCheckedChange={setResolvedShown} />
      </div>
      <ScrollArea className="min-h-0 flex-1">
        {shownThreads.length > 0 ? (
          <ul className="flex flex-col gap-1 px-2 py-0.5 max-md:px-1.5">
            {shownThreads.map(({ comment, replies }) => (
              <CommentThreadCard
                key={comment.id}
                isActive={comment.id === activeId}
                userId={getTokenUserId()}
                comment={comment}
                replies={replies}
                {...cardProps}
              />
            ))}
          </ul>
        ) : isLoading && state !== 'known' ? (
          <div className="grid place-items-center p-10 text-tertiary">
            <Spinner label={t('comments.loading')} className="size-5" />
          </div>
        ) : state === 'failed' ? (
          <EmptyState
            failed
            icon={<CloudOff />}
            title={t('comments.loadFailed')}
            action={<Button onClick={onRetry}>{t('comments.retry')}</Button>}
          />
        ) : (
          <EmptyState
            icon={<MessageSquareText />}
            title={t('comments.none')}
            description={t(isMarkdown ? 'comments.noneHintMarkdown' : 'comments.noneHint')}
          />
        )}
      </ScrollArea>
    </>
  )
}

interface Thread {
  comment: NoteComment
  replies: readonly NoteComment[]
}

function groupThreads(comments: readonly NoteComment[]): Thread[] {
  const replies = groupBy(comments, ({ parentId }) => parentId)
  const threads = comments.filter(({ parentId }) => !parentId)
  return threads.map((comment) => ({ comment, replies: replies.get(comment.id) ?? noReplies }))
}
