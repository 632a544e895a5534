import { type ReactNode, useId } from 'react'
import { Input, type InputProps } from '@/ui/Input'

interface FieldProps {
  label: string
  required?: boolean
  /** Receives the id that the label names. */
  children(id: string): ReactNode
}

export function Field({ label, required, children }: FieldProps) {
  const id = useId()
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <label htmlFor={id} className="text-secondary">
        {label}
        {required && (
          <span aria-hidden className="text-danger">
            {' '}
            *
          </span>
        )}
      </label>
      {children(id)}
    </div>
  )
}

interface TextFieldProps extends Omit<InputProps, 'onChange' | 'id'> {
  label: string
  onChange(value: string): void
}

export function TextField({ label, onChange, ...rest }: TextFieldProps) {
  return (
    <Field label={label} required={rest.required}>
      {(id) => <Input {...rest} id={id} autoCapitalize="none" onChange={(event) => onChange(event.target.value)} />}
    </Field>
  )
}

export function ErrorLine({ text }: { text: string }) {
  if (!text) return null
  return (
    <p role="alert" className="break-words rounded-button bg-danger-muted px-3 py-2 text-danger text-sm">
      {text}
    </p>
  )
}
