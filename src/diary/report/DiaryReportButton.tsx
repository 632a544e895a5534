/*
 * Shows the button that opens the report dialog, and loads the dialog's code only when it is first
 * needed.
 */
import { Sparkles } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { lazyDialog } from '@/ui/lazyComponent'
import './texts'

const Panel = lazyDialog(async () => (await import('./DiaryAiReportPanel')).DiaryAiReportPanel)

export function DiaryReportButton() {
  const { t } = useTranslation()
  // `closed` differs from `unused`: after the first opening the panel stays mounted and only gets
  // `open={false}`, so it keeps its component state.
  const [state, setState] = useState<'unused' | 'open' | 'closed'>('unused')
  return (
    <span data-sorna-diary-report-button>
      <Button size="sm" variant="ghost" icon={<Sparkles />} onClick={() => setState('open')}>
        <span className="max-md:sr-only">{t('diary.report.open')}</span>
      </Button>
      {state !== 'unused' && <Panel open={state === 'open'} onClose={() => setState('closed')} />}
    </span>
  )
}
