import { Send, X } from 'lucide-react'
import { type Ref, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { commentFieldProps } from '../commentField'
import { shortenCommentQuote } from './anchor'
import type { CommentDraft, Conversation } from './conversations'
import './texts'

interface CommentComposerProps {
  ref: Ref<HTMLTextAreaElement>
  conversation: Conversation
  onChange(fields: Partial<CommentDraft>): void
  onSend(): void
}

export function CommentComposer({ ref, conversation, onChange, onSend }: CommentComposerProps) {
  const { t } = useTranslation()
  const contextId = useId()
  const { draft, isSending, comments } = conversation
  const repliedComment = draft.replyTo ? comments.find(({ id }) => id === draft.replyTo) : undefined
  const name = repliedComment?.displayName || repliedComment?.username || t('comments.someone')
  const anchor = draft.replyTo ? null : draft.anchor
  const placeholder = draft.replyTo ? 'writeReply' : anchor ? 'writeAnnotation' : 'writeComment'
  return (
    <>
      {draft.replyTo && (
        <p id={contextId} className="flex items-center gap-1 px-0.5 pb-1.5 text-secondary text-sm">
          <span className="min-w-0 truncate">{t('comments.replyTo', { name })}</span>
          <IconButton label={t('comments.dropReply')} onClick={() => onChange({ replyTo: null })}>
            <X />
          </IconButton>
        </p>
      )}
      {anchor && (
        <div id={contextId} className="px-0.5 pb-2.5 text-sm">
          <div className="flex items-center justify-between">
            <b className="font-medium text-secondary">{t('comments.onSelection')}</b>
            <Button
              size="sm"
              variant="ghost"
              onClick={() => onChange({ anchor: null })}
              className="-mr-1.5 h-[22px]! px-1.5! font-normal! text-accent-strong! max-md:h-9!"
            >
              {t('comments.onWholeNote')}
            </Button>
          </div>
          <p className="mt-[5px] break-words border-star/60 border-l-2 pl-[9px] text-tertiary">
            {shortenCommentQuote(anchor, 160)}
          </p>
        </div>
      )}
      <div className="flex items-end rounded-card border border-field bg-input py-1.5 pr-1.5 pl-[11px] focus-within:border-accent focus-within:outline focus-within:outline-1 focus-within:outline-accent">
        <textarea
          ref={ref}
          rows={3}
          {...commentFieldProps}
          value={draft.text}
          aria-label={t(`comments.${placeholder}`)}
          aria-describedby={draft.replyTo || anchor ? contextId : undefined}
          placeholder={t(`comments.${placeholder}`)}
          onChange={(event) => onChange({ text: event.target.value })}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
            event.preventDefault()
            onSend()
          }}
          className="min-w-0 flex-1 resize-none bg-transparent leading-5 outline-none placeholder:text-(--pm-placeholder) max-md:text-[16px] max-md:leading-[23px]"
        />
        <IconButton
          label={t('comments.send')}
          disabled={isSending || !draft.text.trim()}
          onClick={onSend}
          className="max-md:size-9! enabled:bg-accent-strong! enabled:text-inverse!"
        >
          {isSending ? <Spinner /> : <Send />}
        </IconButton>
      </div>
    </>
  )
}
