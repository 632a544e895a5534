import { Eye, EyeOff } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from './IconButton'
import { Input, type InputProps } from './Input'

interface PasswordInputProps extends Omit<InputProps, 'type' | 'className'> {
  /** Controls the visibility from outside, for several fields with one button. */
  isShown?: boolean
  onShownChange?(isShown: boolean): void
  /** For secrets other than passwords. */
  showLabel?: string
  hideLabel?: string
}

/** A password field with a button that shows its text. */
export function PasswordInput({ isShown, onShownChange, showLabel, hideLabel, ...rest }: PasswordInputProps) {
  const { t } = useTranslation()
  const [isOwnShown, setOwnShown] = useState(false)
  const isPlain = isShown ?? isOwnShown
  return (
    <div className="relative w-full">
      <Input {...rest} type={isPlain ? 'text' : 'password'} spellCheck={false} className="w-full pr-9" />
      <IconButton
        label={isPlain ? (hideLabel ?? t('common.hidePassword')) : (showLabel ?? t('common.showPassword'))}
        onClick={() => {
          setOwnShown(!isPlain)
          onShownChange?.(!isPlain)
        }}
        className="absolute top-1/2 right-1 -translate-y-1/2"
      >
        {isPlain ? <EyeOff /> : <Eye />}
      </IconButton>
    </div>
  )
}
