/*
 * A password input with an eye button that switches between hidden and readable text. Visibility
 * is owned by the parent, so one state can serve several inputs.
 */
import { Eye, EyeOff } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Input, type InputProps } from '@/ui/Input'
import './texts'

interface PasswordInputProps extends Omit<InputProps, 'type'> {
  visible: boolean
  onVisibleChange(visible: boolean): void
}

export function PasswordInput({ visible, onVisibleChange, ...rest }: PasswordInputProps) {
  const { t } = useTranslation()
  // Names what a click will do, not the present state.
  const label = t(visible ? 'security.hidePassword' : 'security.showPassword')
  // The type is set after the spread, so rest can't override it. The padding on the right keeps
  // the text clear of the button, whose own type prevents it from submitting a surrounding form.
  return (
    <div className="relative">
      <Input {...rest} type={visible ? 'text' : 'password'} className="pr-9" />
      <button
        type="button"
        aria-label={label}
        title={label}
        onClick={() => onVisibleChange(!visible)}
        className="absolute inset-y-0 right-0 grid w-9 place-items-center rounded-button text-tertiary hover:text-primary"
      >
        {visible ? <EyeOff className="size-4" /> : <Eye className="size-4" />}
      </button>
    </div>
  )
}
