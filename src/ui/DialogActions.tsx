import { useTranslation } from 'react-i18next'
import { Button, type ButtonProps } from './Button'

/** The usual footer of a `Dialog`: "Cancel", and the main action with the other props. */
export function DialogActions({ onCancel, ...action }: ButtonProps & { onCancel(): void }) {
  const { t } = useTranslation()
  return (
    <>
      <Button variant="ghost" size={action.size} disabled={action.busy} onClick={onCancel}>
        {t('common.cancel')}
      </Button>
      <Button {...action} />
    </>
  )
}
