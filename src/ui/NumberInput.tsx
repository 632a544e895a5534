import { useState } from 'react'
import { clamp } from '@/lib/clamp'
import { Input, type InputProps } from './Input'

interface NumberInputProps extends Omit<InputProps, 'type' | 'value' | 'onChange' | 'onFocus' | 'onBlur'> {
  value: number
  min: number
  max: number
  /** The value of an empty field or 0. By default `min`. */
  emptyValue?: number
  onChange(value: number): void
}

/**
 * A whole number. The typed text may be empty or out of range: `onChange` receives the nearest allowed number, and the
 * field shows it once it is left.
 */
export function NumberInput({ value, min, max, emptyValue = min, onChange, ...rest }: NumberInputProps) {
  const [draft, setDraft] = useState<string | null>(null)
  return (
    <Input
      {...rest}
      type="number"
      min={min}
      max={max}
      value={draft ?? String(value)}
      onChange={({ target }) => {
        setDraft(target.value)
        const typed = Math.round(Number(target.value))
        onChange(typed ? clamp(typed, min, max) : emptyValue)
      }}
      onFocus={({ target }) => target.select()}
      onBlur={() => setDraft(null)}
    />
  )
}
