/*
 * Shows one message of the chat: a question with a field to change it, or an answer with its
 * references, and a row of actions below. The text being changed lives in a persisted draft per
 * message, not in the field, which passes each change up and asks for saving. The draft is dropped
 * only on cancelling or after the change was accepted. While an answer is arriving, the buttons to
 * start a change, regenerate or delete are disabled.
 */
import clsx from 'clsx'
import {
  ArrowUpRight,
  Check,
  Copy,
  FileText,
  Paperclip,
  PencilLine,
  RotateCcw,
  Sparkles,
  Trash2,
  User,
} from 'lucide-react'
import { memo, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiReference } from '@/api/records'
import { normalizeFormulaDelimiters } from '@/content/bracketFormulas'
import { isComposing } from '@/lib/isComposing'
import { usePersistedDraft } from '@/offline'
import { useCopy } from '@/platform/useCopy'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { useFieldLayer } from '@/ui/layers'
import { Textarea } from '@/ui/Textarea'
import { AnswerMarkdown } from './AnswerMarkdown'
import { type AiChatMessage, formatChatMessageTime } from './messages'
import '../texts'

/**
 * The callbacks should stay the same functions between renders, or the memoized item is rendered
 * anyway.
 */
interface ChatMessageItemProps {
  message: AiChatMessage
  isAnswering: boolean
  onOpenReference(reference: AiReference): void
  /**
   * Without it, note references are disabled and note links in answers are plain text. Attachments
   * can still be opened.
   */
  onOpenNote?(noteId: string): void
  /** Returns `false` if the server rejects the change; the text then stays in its field. */
  onEdit(id: string, text: string): Promise<boolean>
  onRegenerate(id: string): void
  onDelete(id: string): void
}

/** Memoized, so that finished messages aren't rendered again while an answer is arriving. */
export const ChatMessageItem = memo(function ChatMessageItem(props: ChatMessageItemProps) {
  return props.message.role === 'assistant' ? <Answer {...props} /> : <Question {...props} />
})

function Question(props: ChatMessageItemProps) {
  const { message, onEdit } = props
  const [draft, storeDraft] = usePersistedDraft<string>('ai-question-changes', message.id)
  // A stored draft reopens the field at once, for example when the message is mounted again.
  const [isEditing, setEditing] = useState(draft !== null)
  // Closing alone wouldn't be enough: a remaining draft would reopen the field on the next mount.
  const closeEditor = () => {
    storeDraft(null)
    setEditing(false)
  }
  // Until something is typed there is no draft, and the field starts with the message's own text.
  return (
    <article className="ui-host mt-6 flex justify-end gap-2.5 first:mt-0">
      <div className="flex min-w-0 max-w-[520px] flex-1 flex-col items-end">
        {isEditing ? (
          <EditBox
            text={draft ?? message.content}
            onType={storeDraft}
            onCancel={closeEditor}
            onSave={async (text) => {
              if (await onEdit(message.id, text)) closeEditor()
            }}
          />
        ) : (
          <>
            <p className="max-w-full whitespace-pre-wrap break-words rounded-xl rounded-br-sm bg-sidebar-solid px-3.5 py-2 text-md text-primary leading-relaxed">
              {message.content}
            </p>
            <Actions {...props} isRightAligned onEditStart={() => setEditing(true)} />
          </>
        )}
      </div>
      <Avatar className="mt-1.5 bg-sidebar-solid text-tertiary max-md:hidden">
        <User />
      </Avatar>
    </article>
  )
}

/**
 * Needs the id as well as the kind. An attachment reference without an id can only be opened where
 * notes can, and its tooltip falls back to the title.
 */
export const isAttachment = ({ kind, attachmentId }: AiReference): boolean => kind === 'attachment' && !!attachmentId

/**
 * Shows dots while streaming without content, then the text as it arrives. The notes about
 * stopping or a failure come below the text instead of replacing it, so a partial answer stays
 * readable.
 */
function Answer(props: ChatMessageItemProps) {
  const { t } = useTranslation()
  const { message, onOpenNote, onOpenReference } = props
  // Missing references count as none. In the list below they are numbered from 1, and their keys
  // join both ids, so entries with the same `id` but different attachments stay distinct.
  const { content, isStreaming, references = [] } = message
  return (
    <article aria-busy={isStreaming} className="ui-host mt-4 flex gap-3">
      <Avatar className="mt-px bg-active text-accent-strong max-md:hidden">
        <Sparkles />
      </Avatar>
      <div className="min-w-0 flex-1">
        {isStreaming && !content ? (
          <p role="status" className="flex items-center gap-2 py-1 text-tertiary">
            <span aria-hidden className="flex animate-pulse gap-1">
              {[0, 1, 2].map((dot) => (
                <i key={dot} className="size-1.5 rounded-full bg-accent" />
              ))}
            </span>
            {t('aiChat.thinking')}
          </p>
        ) : (
          <div className={clsx(isStreaming && 'ai-answer-arriving')}>
            <AnswerMarkdown content={content} onOpenNote={onOpenNote} />
          </div>
        )}
        {message.stopped && <p className="mt-1 text-sm text-tertiary">{t('aiMessage.stopped')}</p>}
        <ErrorLine text={message.failure} className="mt-1" />
        {references.length > 0 && (
          <section className="mt-2.5 border-line border-t pt-2">
            <h3 className="ui-caption">{t('aiChat.references')}</h3>
            <ol className="-mx-1.5 mt-0.5">
              {references.map((reference, index) => (
                <li key={`${reference.id} ${reference.attachmentId ?? ''}`}>
                  <Reference
                    reference={reference}
                    number={index + 1}
                    isOpenable={isAttachment(reference) || onOpenNote !== undefined}
                    onOpen={onOpenReference}
                  />
                </li>
              ))}
            </ol>
          </section>
        )}
        <Actions {...props} />
      </div>
    </article>
  )
}

interface ReferenceProps {
  reference: AiReference
  number: number
  isOpenable: boolean
  onOpen(reference: AiReference): void
}

function Reference({ reference, number, isOpenable, onOpen }: ReferenceProps) {
  // Looks at the kind alone, so the paperclip appears even without an `attachmentId`.
  const Icon = reference.kind === 'attachment' ? Paperclip : FileText
  return (
    <button
      type="button"
      disabled={!isOpenable}
      title={(isAttachment(reference) && reference.attachmentFilename) || reference.title}
      onClick={() => onOpen(reference)}
      className="flex min-h-[26px] max-w-full items-center gap-2 rounded-button px-1.5 text-left text-secondary enabled:hover:bg-hover enabled:hover:text-primary pointer-coarse:min-h-10"
    >
      <span className="text-quaternary text-sm tabular-nums">[{number}]</span>
      <Icon aria-hidden className="size-3.5 shrink-0 text-faint" />
      <span className="truncate">{reference.title}</span>
      {isOpenable && <ArrowUpRight className="size-3 shrink-0 text-faint" />}
    </button>
  )
}

/**
 * Serves both kinds of message. The edit button appears only with `onEditStart`, which `Question`
 * passes, and the regenerate button only for an answer that is no longer streaming. Copying stays
 * possible while an answer is arriving, but needs some content.
 */
function Actions({
  message,
  isAnswering,
  isRightAligned = false,
  onEditStart,
  onRegenerate,
  onDelete,
}: ChatMessageItemProps & { isRightAligned?: boolean; onEditStart?(): void }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  const { id, role, content, createdAt, isStreaming } = message
  // Answers are copied with their formula delimiters normalized, questions unchanged.
  const copiedText = role === 'assistant' ? normalizeFormulaDelimiters(content) : content
  // May be empty, in which case no time is shown.
  const time = formatChatMessageTime(createdAt)
  return (
    <footer
      className={clsx(
        'mt-1 flex items-center gap-px text-quaternary text-xs tabular-nums [&_button_svg]:size-[13px]',
        isRightAligned && 'flex-row-reverse',
      )}
    >
      {time && <time className={isRightAligned ? 'ml-1.5' : 'mr-1.5'}>{time}</time>}
      <span className={clsx('ui-tools flex gap-px', isRightAligned && 'flex-row-reverse')}>
        <IconButton label={t('common.copy')} disabled={!content} onClick={() => void copy(copiedText)}>
          {isCopied ? <Check className="text-success" /> : <Copy />}
        </IconButton>
        {onEditStart && (
          <IconButton label={t('aiMessage.edit')} disabled={isAnswering} onClick={onEditStart}>
            <PencilLine />
          </IconButton>
        )}
        {message.role === 'assistant' && !isStreaming && (
          <IconButton label={t('aiMessage.regenerate')} disabled={isAnswering} onClick={() => onRegenerate(id)}>
            <RotateCcw />
          </IconButton>
        )}
        <IconButton label={t('common.delete')} danger disabled={isAnswering} onClick={() => onDelete(id)}>
          <Trash2 />
        </IconButton>
      </span>
    </footer>
  )
}

/**
 * `text` must follow `onType`, since the box keeps no copy of its own.
 */
interface EditBoxProps {
  text: string
  onType(text: string): void
  onSave(text: string): Promise<void>
  onCancel(): void
}

function EditBox({ text, onType, onSave, onCancel }: EditBoxProps) {
  const { t } = useTranslation()
  // Escape acts like the cancel button here, so it also discards the draft.
  const layer = useFieldLayer(true, onCancel)
  const [isSaving, setSaving] = useState(false)
  const save = async () => {
    // The keyboard shortcut doesn't pass through the button, so blank text and a second save
    // during the first are stopped here.
    if (!text.trim() || isSaving) return
    setSaving(true)
    // The field is read-only during the wait, so that its text can't drift from what is being
    // saved. If the change is rejected, it becomes editable again.
    await onSave(text.trim())
    setSaving(false)
  }
  return (
    <div className="flex w-full flex-col gap-2">
      <Textarea
        {...layer}
        autoFocus
        rows={3}
        aria-label={t('aiMessage.question')}
        readOnly={isSaving}
        value={text}
        onChange={(event) => onType(event.target.value)}
        onKeyDown={(event) => {
          // Plain Enter still starts a new line, and Enter during composition belongs to the input
          // method.
          if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event.nativeEvent)) return
          event.preventDefault()
          void save()
        }}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" busy={isSaving} disabled={!text.trim()} onClick={save}>
          {t('common.save')}
        </Button>
      </div>
    </div>
  )
}

/**
 * Hidden from screen readers, as it only decorates the message beside it.
 */
function Avatar({ className, children }: { className: string; children: ReactNode }) {
  return (
    <span
      aria-hidden
      className={clsx('grid size-6 shrink-0 place-items-center rounded-full [&_svg]:size-[13px]', className)}
    >
      {children}
    </span>
  )
}
