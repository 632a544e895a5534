import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import './texts'

export function LoadFailed({ onRetry }: { onRetry(): void }) {
  const { t } = useTranslation()
  return (
    <div role="alert" className="mt-3.5 flex items-center gap-3">
      <p className="flex-1 text-danger">{t('security.loadFailed')}</p>
      <Button variant="outline" onClick={onRetry}>
        {t('security.retry')}
      </Button>
    </div>
  )
}
