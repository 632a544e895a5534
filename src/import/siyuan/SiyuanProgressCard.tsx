/*
 * Draws the current message of the SiYuan import as a box with icon, title, percentage and
 * progress bar, or nothing inside the host element if there is no message. It holds no state of
 * its own: the check of the file and the upload write to the shared store, and the card renders
 * what is there. The store discards messages while it has no subscribers, so progress depends on a
 * mounted subscriber such as this card.
 */
import clsx from 'clsx'
import { CircleAlert, CircleCheck } from 'lucide-react'
import { useObservableValue } from '@/lib/observableValue'
import { ProgressBar } from '@/ui/ProgressBar'
import { Spinner } from '@/ui/Spinner'
import './siyuanProgress.css'
import { siyuanProgress } from './siyuanProgress'

/** The progress of a SiYuan archive, from the check of the file to the end of the import. */
export function SiyuanProgressCard() {
  // null between messages. The host element stays in the page even then, since screen readers
  // announce changes within a live region that already exists. The box is keyed by title: a new
  // title creates a new box, while a new percentage updates the existing one.
  const state = useObservableValue(siyuanProgress)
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
                {state.percent !== undefined && (
                  <span className="font-normal text-sm text-tertiary tabular-nums">{Math.round(state.percent)}%</span>
                )}
              </p>
              <p className="mt-0.5 text-secondary text-sm wrap-anywhere">{state.detail}</p>
            </div>
          </div>
          <ProgressBar
            label={state.title}
            value={state.percent}
            className={clsx('mt-2.5', state.tone === 'error' && 'text-danger')}
          />
        </div>
      )}
    </div>
  )
}
