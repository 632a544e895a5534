import clsx from 'clsx'
import { CircleAlert, CircleCheck } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { useValue } from '@/lib/value'
import { Spinner } from '@/ui/Spinner'
import './siyuanProgress.css'
import { siyuanProgress } from './siyuanProgress'
import '../texts'

/** What becomes of a SiYuan archive, from the pick to the last note. Stands at the foot of the import's controls. */
export function SiyuanProgressCard() {
  const { t } = useTranslation()
  const state = useValue(siyuanProgress)
  const percent = Math.round(clamp(state?.percent ?? 0, 0, 100))
  return (
    <div data-sorna-siyuan-import-progress-host role="status" aria-live="polite" aria-atomic>
      {state && (
        <div
          key={state.title}
          className={clsx(
            'siyuan-progress mt-4 rounded-card border px-3.5 py-3',
            state.tone === 'error' ? 'border-danger/40 bg-danger-muted' : 'border-line bg-surface',
          )}
        >
          <div className="flex items-start gap-2.5">
            <span
              className={clsx(
                'mt-0.5 [&>svg]:size-4',
                { working: 'text-accent', success: 'text-success', error: 'text-danger' }[state.tone],
              )}
            >
              {state.tone === 'working' ? <Spinner /> : state.tone === 'success' ? <CircleCheck /> : <CircleAlert />}
            </span>
            <div className="min-w-0 flex-1">
              <p className="flex gap-3 font-semibold">
                <span className="min-w-0 flex-1">{state.title}</span>
                {state.percent !== undefined && !state.indeterminate && (
                  <span className="font-normal text-sm text-tertiary tabular-nums">{percent}%</span>
                )}
              </p>
              <p className="mt-0.5 text-secondary text-sm wrap-anywhere">{state.detail}</p>
            </div>
          </div>
          <div
            role="progressbar"
            aria-label={state.title}
            aria-valuemin={0}
            aria-valuemax={100}
            aria-valuenow={state.indeterminate ? undefined : percent}
            aria-valuetext={state.indeterminate ? t('siyuanProgress.busy') : undefined}
            className="mt-2.5 h-1 overflow-hidden rounded-full bg-hover"
          >
            <div
              style={state.indeterminate ? undefined : { width: `${percent}%` }}
              className={clsx(
                'h-full rounded-full transition-[width] duration-250',
                state.tone === 'error' ? 'bg-danger' : 'bg-accent',
                state.indeterminate && 'siyuan-progress-slide w-2/5',
              )}
            />
          </div>
        </div>
      )}
    </div>
  )
}
