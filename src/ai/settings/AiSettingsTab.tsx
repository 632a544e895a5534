/*
 * Draws the AI settings tab: a status panel with the main switch on top, then the profile editor
 * and the embedding settings. The panel and the tab both read useAiStatus, and the panel hands the
 * result of a switch to setAiStatus and announces it as an event. describeEngine reduces the
 * status to one text key, its values and a tone for the engine card.
 */
import clsx from 'clsx'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiReliableStatus } from '@/api/records'
import { setAiConfigEnabled } from '@/api/reliableStream'
import { announce } from '@/lib/events'
import { Badge } from '@/ui/Badge'
import { ErrorLine } from '@/ui/Field'
import { Spinner } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { aiFailureText } from '../failure'
import { countWaitingJobs, setAiStatus, useAiStatus } from '../useAiStatus'
import { AiProfileEditor } from './AiProfileEditor'
import { EmbeddingSettingsSection } from './EmbeddingSettingsSection'
import { Stat } from './Parts'
import '../texts'

export function AiSettingsTab() {
  const { t } = useTranslation()
  const { status } = useAiStatus()
  // A status that is not there yet counts as off. Dimming changes just the opacity, so profiles
  // and embedding can still be set up before AI is switched on.
  const isDimmed = status?.enabled !== true
  // Undefined without a status, which also hides the notice below. The notice needs all three: a
  // configured index, no vectors available yet, and jobs that wait.
  const index = status?.index
  return (
    <div className="flex flex-col gap-8">
      <StatusPanel />
      <div className={clsx(isDimmed && 'opacity-60')}>
        <AiProfileEditor />
      </div>
      <div className={clsx(isDimmed && 'opacity-60')}>
        {index?.configured && !index.vectorAvailable && countWaitingJobs(status) > 0 && (
          <p role="status" className="mb-3 rounded-button bg-accent-muted px-3 py-2 text-accent-strong text-sm">
            {t('aiSettings.startNotice')}
          </p>
        )}
        <EmbeddingSettingsSection />
      </div>
    </div>
  )
}

function StatusPanel() {
  const { t } = useTranslation()
  const { status, isLoading, failure } = useAiStatus()
  const [isSwitching, setSwitching] = useState(false)
  const [switchError, setSwitchError] = useState('')
  // A failed switch comes before a failed load, as it answers what the user just did. While a
  // switch runs, the progress line stands in the place of this text.
  const error = switchError || (failure ? aiFailureText(failure, t('aiSettings.loadFailed')) : '')
  const isOn = !!status?.enabled

  const toggle = async () => {
    setSwitching(true)
    setSwitchError('')
    try {
      // isOn is the value from the render in which the switch was clicked. The switch is disabled
      // without a status and during a request, so there is a known state to invert and no second
      // request overlaps.
      const next = await setAiConfigEnabled(!isOn)
      setAiStatus(next)
      // Listeners get the state from the answer, not the one that was asked for. It is announced
      // after the status is set, and not at all if the request fails.
      announce('sorna:ai-manual-enabled-changed', { enabled: next.enabled })
    } catch (error) {
      setSwitchError(aiFailureText(error, t('aiSettings.switchFailed')))
    }
    // Reached after success and failure alike, because the catch above swallows the error;
    // otherwise the switch would stay disabled.
    setSwitching(false)
  }

  const hasNoStatus = !status
  // Without a status the cards show this text, which tells a running load from one that ended with
  // nothing. With a status, the index card names waiting and failed jobs only if the index is
  // stale and their sum is above 0; a stale index with 0 of both shows the indexed and total
  // counts in the warning tone.
  const placeholder = isLoading ? t('aiSettings.reading') : '—'
  const engine = describeEngine(status)
  return (
    <section aria-labelledby="ai-status-title">
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <h3 id="ai-status-title" className="flex items-center gap-2 font-semibold text-md text-primary">
            {t('aiSettings.title')}
            {status && <Badge tone={isOn ? 'success' : 'plain'}>{t(isOn ? 'aiSettings.on' : 'aiSettings.off')}</Badge>}
          </h3>
          <p className="mt-0.5 text-sm text-tertiary">{t('aiSettings.description')}</p>
        </div>
        <Switch
          checked={isOn}
          aria-label={t(isOn ? 'aiSettings.switchOff' : 'aiSettings.switchOn')}
          disabled={!status || isSwitching}
          onCheckedChange={toggle}
          className="mt-1"
        />
      </div>
      <div className="mt-3 grid grid-cols-2 gap-2 max-sm:grid-cols-1">
        <Stat label={t('aiSettings.chatModel')}>
          {hasNoStatus
            ? placeholder
            : `${status?.provider || t('aiSettings.noProvider')} / ${status?.model || t('aiSettings.noModel')}`}
        </Stat>
        <Stat label={t('aiSettings.embeddingModel')}>
          {hasNoStatus ? placeholder : status?.embeddingModel || t('aiSettings.noEmbedding')}
        </Stat>
        <Stat label={t('aiSettings.index')} tone={hasNoStatus ? 'plain' : status?.index.stale ? 'warning' : 'success'}>
          {hasNoStatus
            ? placeholder
            : status?.index.stale && countWaitingJobs(status) + status.index.failed > 0
              ? t('aiSettings.behind', { pending: countWaitingJobs(status), failed: status.index.failed })
              : t('aiSettings.inStep', {
                  indexed: status?.index.indexedNotes ?? 0,
                  total: status?.index.totalNotes ?? 0,
                })}
        </Stat>
        <Stat label={t('aiSettings.engine')} tone={hasNoStatus ? 'plain' : engine.tone}>
          {hasNoStatus ? placeholder : t(`aiSettings.${engine.key}`, engine.values)}
        </Stat>
      </div>
      {isSwitching ? (
        <p role="status" className="mt-2 flex items-center gap-2 text-accent-strong text-sm">
          <Spinner className="size-3.5" />
          {t('aiSettings.switching')}
        </p>
      ) : (
        <ErrorLine text={error} className="mt-2" />
      )}
    </section>
  )
}

interface EngineState {
  /**
   * Each key is appended to 'aiSettings.' to look up the text, so a new key needs a text of that
   * name.
   */
  key: 'noProvider' | 'ready' | 'readyWith' | 'starting' | 'jobsFailed' | 'keywordsOnly'
  values: Record<string, number>
  tone: 'success' | 'accent' | 'danger' | 'warning'
}

function describeEngine(status: AiReliableStatus | null): EngineState {
  const pending = countWaitingJobs(status)
  // The defaults cover a missing status, so the function can be called before anything has loaded.
  const { configured = false, vectorAvailable = false, vectorDimension = 0, failed = 0 } = status?.index ?? {}
  // The tone is chosen apart from the key. With 3 jobs waiting and nothing configured, the key is
  // noProvider and the tone accent.
  const tone = vectorAvailable ? 'success' : pending > 0 ? 'accent' : failed > 0 ? 'danger' : 'warning'
  const values = { dimension: vectorDimension, pending, failed }
  if (!configured) return { key: 'noProvider', values, tone }
  if (vectorAvailable) return { key: vectorDimension > 0 ? 'readyWith' : 'ready', values, tone }
  // Waiting jobs come before failed ones: with pending 2 and failed 1 the engine is still
  // starting. With pending 0 and failed 1 it is jobsFailed, and with 0 of both it is keywordsOnly.
  if (pending > 0) return { key: 'starting', values, tone }
  return { key: failed > 0 ? 'jobsFailed' : 'keywordsOnly', values, tone }
}
