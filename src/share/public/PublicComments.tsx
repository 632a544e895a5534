/*
 * Shows the comments of one published note and, where the note allows it, the fields for writing
 * another. The list and `addComment` come from the notebook, while `useGuestComment` holds the
 * text and the sending state. The button and the Enter key both end in `send`, which checks the
 * nickname and then hands the hook a function that adds nickname and honeypot to the comment. The
 * nickname is kept in local storage so that it outlives this component.
 */
import { Send } from 'lucide-react'
import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { GUEST_NAME_MAX_LENGTH } from '@/api/guestName'
import type { PublicNote } from '@/api/routes/publication'
import { formatDayAndTime } from '@/lib/formatDate'
import { isComposing } from '@/lib/isComposing'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { ErrorLine } from '@/ui/Field'
import { continueTyping } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Spinner } from '@/ui/Spinner'
import { Textarea } from '@/ui/Textarea'
import { commentFieldProps } from '../commentField'
import { useGuestComment } from '../guest/useGuestComment'
import { UnsendableComment } from './UnsendableComments'
import type { PublicNotebook } from './usePublicNotebook'
import '../guest/texts'
import './texts'

/**
 * Contains neither a token nor a note id, so one nickname serves all publications opened in the
 * same browser on this site.
 */
const nicknameKey = 'sorna-public-nickname'

/** Guests' comments on a published note. They stay visible when commenting is switched off. */
export function PublicComments({ notebook, note }: { notebook: PublicNotebook; note: PublicNote }) {
  const { t } = useTranslation()
  const { info, comments, addComment } = notebook
  // The function form reads the storage only on mount, not at each render.
  const [nickname, setNickname] = useState(() => readLocalStorage(nicknameKey) ?? '')
  const [isNicknameMissing, setNicknameMissing] = useState(false)
  const nicknameField = useRef<HTMLInputElement>(null)
  const commentField = useRef<HTMLTextAreaElement>(null)
  const errorId = useId()
  /** Stored at each change, since the next note mounts a new field. */
  const changeNickname = (next: string) => {
    // The field keeps the text as typed, so a space between two words can be entered; only the
    // stored copy is trimmed.
    setNickname(next)
    setNicknameMissing(false)
    writeLocalStorage(nicknameKey, next.trim())
  }

  const { text, setText, isSending, send: sendComment } = useGuestComment(note.id, comments, notebook.token)
  const [honeypot, setHoneypot] = useState('')
  // Blank text does not count. `send` checks this as well, because the Enter key does not go
  // through the disabled button.
  const maySend = text.trim() !== '' && !isSending

  // False when the note takes comments, which React renders as nothing.
  const unsendableComment = !note.allowComment && <UnsendableComment noteId={note.id} />
  // Has to stay below all hooks, since React needs them called in the same order at each render.
  // With a permission other than 'read', the list is still shown without the fields.
  if (!note.allowComment && info?.permission === 'read') return unsendableComment

  const send = async () => {
    if (!maySend) return
    // A missing nickname does not disable the button. The attempt marks the field, shows the
    // message and moves the focus there; the comment text is untouched.
    if (!nickname.trim()) {
      setNicknameMissing(true)
      nicknameField.current?.focus()
      return
    }
    // Called before the await, while the click or key press is still being handled.
    continueTyping(commentField.current)
    // `_hp` is '' unless the hidden field was filled in; the value is passed on, not judged here.
    await sendComment((comment) => addComment(note.id, { ...comment, nickname: nickname.trim(), _hp: honeypot }))
  }

  const sendByKey = (event: KeyboardEvent) => {
    // Shift+Enter is left to the browser and makes a new line. While an input method is composing,
    // Enter confirms the composed text and must not send it.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return
    // Without this, Enter would also put a line break into the field.
    event.preventDefault()
    void send()
  }
  return (
    <section aria-label={t('publicNotebook.comments')} className="mt-12 border-line border-t pt-6">
      <h2 className="mb-3 font-semibold text-lg">
        {t('publicNotebook.comments')}
        {comments.length > 0 && <span className="font-normal text-tertiary tabular-nums"> ({comments.length})</span>}
      </h2>
      <ul className="flex flex-col gap-4">
        {comments.map((comment) => (
          <li key={comment.id}>
            <p className="flex flex-wrap items-baseline gap-x-2">
              <b className="min-w-0 break-words font-semibold">{comment.nickname}</b>
              <time className="text-sm text-tertiary">{formatDayAndTime(comment.createdAt)}</time>
            </p>
            <p className="whitespace-pre-wrap break-words text-secondary">{comment.content}</p>
          </li>
        ))}
      </ul>
      {unsendableComment}
      {note.allowComment && (
        <div className="mt-5 flex flex-col gap-2">
          <Input
            ref={nicknameField}
            value={nickname}
            maxLength={GUEST_NAME_MAX_LENGTH}
            aria-label={t('publicNotebook.nickname')}
            aria-invalid={isNicknameMissing}
            aria-describedby={errorId}
            placeholder={t('publicNotebook.nickname')}
            onChange={(event) => changeNickname(event.target.value)}
            className="max-w-60"
          />
          <ErrorLine id={errorId} text={isNicknameMissing && t('guestNamePrompt.missing')} />
          {/* A honeypot: only bots fill in this hidden field. */}
          <input
            name="website"
            value={honeypot}
            tabIndex={-1}
            autoComplete="off"
            aria-hidden
            onChange={(event) => setHoneypot(event.target.value)}
            className="absolute -left-[9999px] size-px opacity-0"
          />
          <div className="relative">
            <Textarea
              ref={commentField}
              value={text}
              {...commentFieldProps}
              aria-label={t('publicNotebook.writeComment')}
              placeholder={t('publicNotebook.writeComment')}
              onChange={(event) => setText(event.target.value)}
              onKeyDown={sendByKey}
              className="block! h-[84px]! w-full resize-none rounded-card! py-2! pr-10!"
            />
            <IconButton
              label={t('publicNotebook.send')}
              disabled={!maySend}
              onClick={() => void send()}
              className="absolute! right-1.5 bottom-1.5"
            >
              {isSending ? <Spinner /> : <Send />}
            </IconButton>
          </div>
        </div>
      )}
    </section>
  )
}
