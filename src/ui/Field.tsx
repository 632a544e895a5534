import clsx from 'clsx'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { Input, type InputProps } from './Input'

interface FieldProps {
  label: string
  required?: boolean
  /** Receives the id for the control. */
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

export function WarningLine({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      {...rest}
      className={clsx('break-words rounded-button bg-warning-muted px-3 py-2 text-sm text-warning', className)}
    />
  )
}

interface ErrorLineProps {
  text: ReactNode
  /** For the `aria-describedby` of a field. */
  id?: string
  /** For the position only, not for the appearance. */
  className?: string
}

/** The error of a form or of content that failed to load. Renders nothing without text. */
export function ErrorLine({ text, id, className }: ErrorLineProps) {
  if (!text) return null
  return (
    <div
      id={id}
      role="alert"
      className={clsx('break-words rounded-button bg-danger-muted px-3 py-2 text-danger text-sm', className)}
    >
      {text}
    </div>
  )
}
