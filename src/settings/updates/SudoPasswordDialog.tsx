import { ShieldCheck } from 'lucide-react'
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { Input } from '@/ui/Input'

const texts = {
  title: ['管理员二次验证', 'Confirm that it is you'],
  text: [
    '在线升级会短暂中断服务。请输入当前管理员密码获取 5 分钟有效的 sudo 授权。',
    'An upgrade interrupts the server for a short while. Enter your administrator password.',
  ],
  placeholder: ['当前管理员密码', 'Your administrator password'],
  submit: ['验证并继续', 'Confirm and go on'],
} as const

interface SudoPasswordDialogProps {
  busy: boolean
  error: string
  onClose(): void
  onSubmit(password: string): void
}

/** Mounted for each question, so the field is empty each time. */
export function SudoPasswordDialog({ busy, error, onClose, onSubmit }: SudoPasswordDialogProps) {
  const { text } = useInlineTexts(texts)
  const [password, setPassword] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const form = useId()
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (password && !busy) onSubmit(password)
  }
  return (
    <Dialog
      open
      onOpenChange={() => busy || onClose()}
      size="sm"
      icon={<ShieldCheck />}
      title={text('title')}
      description={text('text')}
      initialFocus={field}
      footer={
        <Button type="submit" form={form} busy={busy} disabled={!password}>
          {text('submit')}
        </Button>
      }
    >
      <form id={form} noValidate onSubmit={submit}>
        <Input
          ref={field}
          type="password"
          autoComplete="current-password"
          aria-label={text('placeholder')}
          placeholder={text('placeholder')}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
          className="w-full"
        />
        {error && (
          <p role="alert" className="mt-2 break-words text-danger text-sm">
            {error}
          </p>
        )}
      </form>
    </Dialog>
  )
}
