/*
 * Shows a load error with a retry button inside the error line; loading again is left to the
 * caller, which passes its load function as onRetry.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import './texts'

export function LoadFailed({ onRetry }: { onRetry(): void }) {
  const { t } = useTranslation()
  return (
    <ErrorLine
      text={
        <>
          {t('security.loadFailed')}
          <Button size="sm" variant="outline" onClick={onRetry}>
            {t('security.retry')}
          </Button>
        </>
      }
      className="mt-3.5 flex items-center justify-between gap-2"
    />
  )
}
