import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ServerUrlParts } from '@/api/serverAddress'
import { formatServerInput, hasScheme, splitServerInput } from './serverCheck'
import './texts'

interface ServerAddressFieldProps {
  id?: string
  value: ServerUrlParts
  onChange(parts: ServerUrlParts): void
  onHostBlur(): void
  autoFocus?: boolean
  rightSlot?: ReactNode
}

/** Protocol, host, port and path in one row. Splits complete URLs that are typed or pasted. */
export function ServerAddressField({ id, value, onChange, onHostBlur, autoFocus, rightSlot }: ServerAddressFieldProps) {
  const { t } = useTranslation()
  const [text, setText] = useState(() => formatServerInput(value))
  /** The parsed text. If `value` differs, the caller has changed the address, and the field shows the new one. */
  const typedParts = useRef(value)

  useEffect(() => {
    if (value !== typedParts.current) setText(formatServerInput(value))
    typedParts.current = value
  }, [value])

  /** Reports an empty server for invalid text, so that the password is never sent to the previous one. */
  const report = (typed: string, isComplete: boolean): boolean => {
    const parts = splitServerInput(typed, value.protocol)
    typedParts.current = parts ?? { ...value, host: '', port: '', path: '' }
    onChange(typedParts.current)
    setText(parts && isComplete ? formatServerInput(parts) : typed)
    return parts !== null
  }
  return (
    <div className="ui-field flex items-center gap-1 py-0 focus-within:border-accent">
      <select
        aria-label={t('server.protocolLabel')}
        value={value.protocol}
        onChange={(event) => onChange({ ...value, protocol: event.target.value as ServerUrlParts['protocol'] })}
        className="h-full bg-transparent text-secondary outline-none"
      >
        <option value="http">http</option>
        <option value="https">https</option>
      </select>
      <span className="text-tertiary">://</span>
      <input
        id={id}
        value={text}
        placeholder={t('server.urlPlaceholder')}
        inputMode="url"
        autoCapitalize="off"
        autoCorrect="off"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: the first thing to fill in on this page
        autoFocus={autoFocus}
        onChange={(event) => {
          report(event.target.value, hasScheme(event.target.value))
        }}
        onPaste={(event) => {
          const pasted = event.clipboardData.getData('text')
          if (!splitServerInput(pasted, value.protocol)) return
          event.preventDefault()
          report(pasted, true)
        }}
        onBlur={() => {
          report(text, true)
          onHostBlur()
        }}
        className="h-full min-w-0 flex-1 bg-transparent text-primary outline-none placeholder:text-quaternary"
      />
      {rightSlot}
    </div>
  )
}
