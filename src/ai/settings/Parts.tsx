/*
 * Holds the small parts that the settings sections share: a line for the result of an action, a
 * field for keys and a card for one labelled value. They keep no data, and show what the caller
 * passes in.
 */
import clsx from 'clsx'
import { CircleAlert, CircleCheck } from 'lucide-react'
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { InputProps } from '@/ui/Input'
import { PasswordInput } from '@/ui/PasswordInput'
import '../texts'

export interface Message {
  kind: 'success' | 'warning' | 'error'
  text: string
}

/**
 * Needs an entry for each kind of Message, as MessageLine looks the class up by kind.
 */
const messageTones = { success: 'text-success', warning: 'text-warning', error: 'text-danger' }

const valueTones = {
  plain: 'text-primary',
  success: 'text-success',
  warning: 'text-warning',
  danger: 'text-danger',
  accent: 'text-accent-strong',
}

/** The result of the last action. It scrolls into view, because it may be outside of a small window. */
export function MessageLine({ message }: { message: Message | null }) {
  const line = useRef<HTMLParagraphElement>(null)
  // Runs for each new message object, so a repeated result with the same text scrolls again. With
  // 'nearest', a line that is already visible does not move.
  useEffect(() => {
    if (message) line.current?.scrollIntoView({ block: 'nearest' })
  }, [message])

  // Must stay below the hooks, since React needs the same hooks in each render.
  if (!message) return null
  const Icon = message.kind === 'success' ? CircleCheck : CircleAlert
  return (
    <p
      ref={line}
      role={message.kind === 'error' ? 'alert' : 'status'}
      className={clsx(
        'flex min-w-0 flex-1 basis-60 scroll-mb-4 items-start gap-1.5 break-words text-sm',
        messageTones[message.kind],
      )}
    >
      <Icon aria-hidden className="mt-px size-3.5 shrink-0" />
      <span className="min-w-0 break-words">{message.text}</span>
    </p>
  )
}

/** A field for API keys, which browsers must not offer to save as passwords. */
export function KeyInput(props: Omit<InputProps, 'type'>) {
  // The labels and autoComplete come after the spread props, so callers cannot replace them.
  const { t } = useTranslation()
  return (
    <PasswordInput
      {...props}
      showLabel={t('aiKeyField.show')}
      hideLabel={t('aiKeyField.hide')}
      autoComplete="new-password"
    />
  )
}

interface StatProps {
  label: string
  tone?: 'plain' | 'success' | 'warning' | 'danger' | 'accent'
  children: ReactNode
}

/**
 * Other div attributes pass through to the card, while className is merged with its own classes.
 */
export function Stat({ label, tone = 'plain', className, children, ...rest }: StatProps & ComponentProps<'div'>) {
  return (
    <div {...rest} className={clsx('min-w-0 rounded-card bg-surface px-3 py-2.5', className)}>
      <div className="text-tertiary text-xs">{label}</div>
      <div className={clsx('mt-0.5 break-words font-medium', valueTones[tone])}>{children}</div>
    </div>
  )
}
