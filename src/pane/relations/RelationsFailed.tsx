/*
 * Fills the place of content that failed to load with a message and a button, and keeps no state:
 * the caller's onRetry must clear the failure and load again.
 */
import { CloudOff } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import './texts'

export function RelationsFailed({ onRetry }: { onRetry(): void }) {
  const { t } = useTranslation()
  return (
    <EmptyState
      failed
      icon={<CloudOff />}
      title={t('relations.loadFailed')}
      action={
        <Button size="sm" variant="outline" onClick={onRetry}>
          {t('relations.retry')}
        </Button>
      }
      className="m-auto"
    />
  )
}
