import { type SubmitEvent, useCallback, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { GUEST_NAME_MAX_LENGTH, getStoredGuestName, lendGuestNamePrompt, storeGuestName } from '@/api/guestName'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { SharedNoteView } from './SharedNoteView'
import type { AskForName } from './useGuestEditing'

const words = {
  commentTitle: ['发表评论前填写昵称', 'Enter a nickname before you comment'],
  commentText: [
    '昵称会显示在评论旁边，方便笔记作者知道是谁参与了讨论。',
    'It stands beside your comment, so that the author knows who takes part.',
  ],
  commentExample: ['例如：小王', 'For example: Jonas'],
  commentConfirm: ['确认并评论', 'Confirm and comment'],
  commentNote: [
    '昵称仅保存在当前浏览器中，下次评论会自动使用。',
    'It is kept only in this browser, and used again for your next comment.',
  ],
  editTitle: ['请填写昵称', 'Enter a nickname'],
  editText: [
    '在开始编辑之前，请留下一个昵称方便笔记作者知道是谁做的改动。',
    'Leave a nickname before you edit, so that the author knows who made the changes.',
  ],
  editExample: ['例如：张三', 'For example: Jonas'],
  editConfirm: ['开始编辑', 'Start editing'],
  editNote: [
    '昵称会保存在本机浏览器中，下次访问自动填入。',
    'It is kept in this browser, and filled in at your next visit.',
  ],
  missing: ['请输入昵称', 'Please enter a nickname'],
  tooLong: ['昵称过长，最多 32 个字符', 'This nickname is too long: at most 32 characters'],
} as const

interface Request {
  purpose: Parameters<AskForName>[0]
  initial: string
  answer: Promise<string | null>
  resolve(name: string | null): void
}

/** What the address of a share link shows. */
export function SharedNoteRoute({ shareToken }: { shareToken: string }) {
  return <GuestNamePrompt key={shareToken} shareToken={shareToken} />
}

/** The shared note, and the question for the guest's name, which comments and edits share. */
export function GuestNamePrompt({ shareToken }: { shareToken: string }) {
  const [request, setRequest] = useState<Request | null>(null)
  const open = useRef<Request | null>(null)

  const ask: AskForName = useCallback((purpose, initial) => {
    const known = getStoredGuestName()
    if (known && initial === undefined) return Promise.resolve(known)
    if (open.current) return open.current.answer
    let resolve: Request['resolve'] = () => {}
    const answer = new Promise<string | null>((settle) => {
      resolve = settle
    })
    open.current = { purpose, initial: initial ?? '', answer, resolve }
    setRequest(open.current)
    return answer
  }, [])

  const close = useCallback((name: string | null) => {
    if (name) storeGuestName(name)
    open.current?.resolve(name)
    open.current = null
    setRequest(null)
  }, [])

  useEffect(() => {
    const takeBack = lendGuestNamePrompt(() => ask('comment'))
    return () => {
      takeBack()
      close(null)
    }
  }, [ask, close])

  return (
    <>
      <SharedNoteView shareToken={shareToken} askName={ask} />
      {request && <NameDialog {...request} onClose={close} />}
    </>
  )
}

function NameDialog({ purpose, initial, onClose }: Request & { onClose(name: string | null): void }) {
  const { t } = useTranslation()
  const { text } = useInlineTexts(words)
  const [value, setValue] = useState(initial)
  const [error, setError] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const form = useId()
  const confirm = (event: SubmitEvent) => {
    event.preventDefault()
    const name = value.trim()
    if (!name) setError(text('missing'))
    else if (name.length > GUEST_NAME_MAX_LENGTH) setError(text('tooLong'))
    else onClose(name)
  }
  return (
    <Dialog
      open
      size="sm"
      title={text(`${purpose}Title`)}
      description={text(`${purpose}Text`)}
      initialFocus={field}
      onOpenChange={() => onClose(null)}
      footer={
        <>
          <Button variant="outline" onClick={() => onClose(null)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={form} disabled={!value.trim()}>
            {text(`${purpose}Confirm`)}
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={confirm} className="flex flex-col gap-2">
        <Input
          ref={field}
          value={value}
          maxLength={GUEST_NAME_MAX_LENGTH}
          autoComplete="nickname"
          aria-label={text(`${purpose}Title`)}
          placeholder={text(`${purpose}Example`)}
          onChange={(event) => {
            setValue(event.target.value)
            setError('')
          }}
        />
        <ErrorLine text={error} />
        <p className="text-quaternary text-sm">{text(`${purpose}Note`)}</p>
      </form>
    </Dialog>
  )
}
