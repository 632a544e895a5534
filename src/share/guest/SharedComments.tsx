/*
 * Lists the comments of a shared note and lets a guest add one. The text and the sending state
 * live in useGuestComment, while this component supplies the request: its send callback gets a
 * draft, posts it and returns the created comment, or null if there is none. A new comment goes
 * into the shared note's state, from which the list is rendered. The button and the Enter key take
 * the same path.
 */
import clsx from 'clsx'
import { Send } from 'lucide-react'
import { type KeyboardEvent, type Ref, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { COMMENT_CANCELLED } from '@/api/guestName'
import { codeOf, messageOf } from '@/lib/errors'
import { formatRecentClock } from '@/lib/formatDate'
import { isComposing } from '@/lib/isComposing'
import { toast } from '@/shell/feedback'
import { continueTyping } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { Textarea } from '@/ui/Textarea'
import { commentFieldProps } from '../commentField'
import { useGuestComment } from './useGuestComment'
import { passwordRequired, type SharedNote } from './useSharedNote'
import './texts'

/**
 * An empty nickname means that none is known here. The ref gives the parent the section element,
 * for example to scroll to it.
 */
interface SharedCommentsProps {
  ref: Ref<HTMLElement>
  shareToken: string
  shared: SharedNote
  nickname: string
}

/** The comments of a shared note: beside the text on wide screens, below it on phones. */
export function SharedComments({ ref, shareToken, shared, nickname }: SharedCommentsProps) {
  const { t } = useTranslation()
  const { comments, accessToken, addComment, load } = shared
  const { text, setText, isSending, send } = useGuestComment(shareToken, comments)
  const field = useRef<HTMLTextAreaElement>(null)

  // Errors are handled inside the callback, which therefore never passes a failed request on to
  // send as a rejection.
  const submitSharedComment = () => {
    // Comes before the request, while the key press or click is still being handled; mobile
    // browsers may refuse to open the keyboard for a later focus.
    continueTyping(field.current)
    return send(async (draft) => {
      try {
        // Spreading an empty string adds nothing, so without a nickname the body has no guestName
        // field at all, rather than an empty one.
        const body = { ...draft, ...(nickname && { guestName: nickname }) }
        const comment = await api.addSharedComment(shareToken, body, accessToken)
        // Adds the comment to the list directly, without loading the note again.
        addComment(comment)
        return comment
      } catch (error) {
        // If the server asks for the password again, reloading the note takes the place of an
        // error message. A cancelled comment ends silently, and other errors are logged and shown.
        if (codeOf(error) === passwordRequired) void load()
        else if (codeOf(error) !== COMMENT_CANCELLED) {
          console.error('提交评论失败:', error)
          toast.error(messageOf(error, t('guestPage.commentFailed')))
        }
        // Null tells send that no comment came of this draft.
        return null
      }
    })
  }

  const sendByKey = (event: KeyboardEvent) => {
    // Shift and Enter makes a line break. During input by composition, as for Chinese or Japanese,
    // Enter confirms the characters and must not send.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return
    // Without this, the Enter that sends would also put a line break into the field.
    event.preventDefault()
    void submitSharedComment()
  }
  // For the round badge, the name is spread into code points, so a leading emoji outside the basic
  // plane is not cut in half; an empty name shows a question mark.
  return (
    <section
      ref={ref}
      aria-label={t('guestPage.comments')}
      className="flex shrink-0 scroll-mt-14 flex-col border-line max-md:mt-7 max-md:border-t md:sticky md:top-14 md:h-[calc(100dvh-56px)] md:max-h-full md:w-[340px] md:border-l"
    >
      <h2 className="px-5 pt-4 pb-1 font-semibold text-md max-md:px-[18px]">
        {t('guestPage.comments')} <span className="font-normal text-tertiary tabular-nums">({comments.length})</span>
      </h2>
      <div className="min-h-0 flex-1 md:overflow-y-auto">
        {comments.length === 0 && (
          <p className="px-5 py-6 text-tertiary max-md:px-[18px]">{t('guestPage.noComments')}</p>
        )}
        {comments.map((comment) => (
          <article
            key={comment.id}
            className="grid grid-cols-[24px_1fr_auto] items-center gap-x-2.5 gap-y-px px-5 py-[11px] max-md:px-[18px]"
          >
            <span
              aria-hidden
              className={clsx(
                'grid size-6 place-items-center rounded-full font-semibold text-xs',
                comment.isGuest
                  ? 'bg-hover text-secondary ring-1 ring-line ring-inset'
                  : 'bg-accent-muted text-accent-strong',
              )}
            >
              {[...comment.username][0]?.toUpperCase() ?? '?'}
            </span>
            <b className="truncate font-semibold">{comment.username}</b>
            <time className="text-quaternary text-xs">{formatRecentClock(comment.createdAt)}</time>
            <p className="col-span-2 col-start-2 whitespace-pre-wrap break-words text-secondary leading-5 max-md:text-md">
              {comment.content}
            </p>
          </article>
        ))}
      </div>
      <div className="relative m-4 mt-2.5 shrink-0">
        <Textarea
          ref={field}
          value={text}
          {...commentFieldProps}
          aria-label={t('guestPage.commentField')}
          placeholder={t('guestPage.commentField')}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={sendByKey}
          className="block! h-[76px]! w-full resize-none rounded-card! py-2! pr-10!"
        />
        <IconButton
          label={t('guestPage.send')}
          disabled={!text.trim() || isSending}
          onClick={() => void submitSharedComment()}
          className="absolute! right-1.5 bottom-1.5"
        >
          {isSending ? <Spinner /> : <Send />}
        </IconButton>
      </div>
      <p className="mt-1 mb-6 text-center text-quaternary text-sm md:hidden">{t('guestPage.via')}</p>
    </section>
  )
}
