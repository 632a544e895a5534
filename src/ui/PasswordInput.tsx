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
  const [isLocallyShown, setLocallyShown] = useState(false)
  const isVisible = isShown ?? isLocallyShown
  return (
    <div className="relative w-full">
      <Input {...rest} type={isVisible ? 'text' : 'password'} spellCheck={false} className="w-full pr-9" />
      <IconButton
        label={isVisible ? (hideLabel ?? t('common.hidePassword')) : (showLabel ?? t('common.showPassword'))}
        // Keeps the focus in the field.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => {
          setLocallyShown(!isVisible)
          onShownChange?.(!isVisible)
        }}
        className="absolute top-1/2 right-1 -translate-y-1/2"
      >
        {isVisible ? <EyeOff /> : <Eye />}
      </IconButton>
    </div>
  )
}
