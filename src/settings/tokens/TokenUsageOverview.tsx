/*
 * Shows how much the tokens were used over a chosen number of days: the total with its trend, a
 * chart and a ranking. `useUsage` fetches a report whenever the range changes and ignores answers
 * for a range that is no longer selected. The section then shows the waiting line, the report or
 * the empty text, while an error replaces the whole section. The parts below it take their figures
 * from the one report and fetch nothing themselves.
 */
import { ChartColumn, Minus, TrendingDown, TrendingUp, Trophy, Zap } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TokenUsageReport } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { Badge } from '@/ui/Badge'
import { ErrorLine } from '@/ui/Field'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { WaitingLine } from '@/ui/Spinner'
import { TokenUsageChart } from './TokenUsageChart'
import { computeUsageTrend, formatCompactCount, TOKEN_USAGE_DAY_RANGES, type UsageTrend } from './tokenUsage'
import './texts'

/**
 * Looked up by the `kind` of a trend and destructured at once, so a new kind needs an entry here
 * or the badge fails to render.
 */
const trendStyles = {
  up: { tone: 'success', Icon: TrendingUp },
  down: { tone: 'danger', Icon: TrendingDown },
  flat: { tone: 'plain', Icon: Minus },
} as const

export function TokenUsageOverview() {
  const { t } = useTranslation()
  const [days, setDays] = useState<number>(TOKEN_USAGE_DAY_RANGES[0])
  const { report, isLoading, error } = useUsage(days)
  // Compared with null because an empty string is also an error here, namely one without its own
  // text. It gets the translated message instead.
  if (error !== null) return <ErrorLine text={error || t('tokens.usage.loadFail')} className="mt-4" />
  // The waiting line is limited to the time before the first report. Later range changes leave the
  // previous report in place, which avoids a jump in the layout.
  return (
    <section className="mt-4 rounded-card border border-line px-4 py-3.5">
      <header className="flex items-center gap-3 max-sm:flex-wrap">
        <ChartColumn className="size-4 shrink-0 text-tertiary" />
        <div className="min-w-0 flex-1">
          <h4 className="truncate font-semibold">{t('tokens.usage.title')}</h4>
          <p className="truncate text-sm text-tertiary">{t('tokens.usage.subtitle')}</p>
        </div>
        <SegmentedChoice
          label={t('tokens.usage.title')}
          value={String(days)}
          options={TOKEN_USAGE_DAY_RANGES.map((n) => ({
            value: String(n),
            label: t('tokens.usage.daysLabel', { n }),
          }))}
          onChange={(value) => setDays(Number(value))}
        />
      </header>
      {isLoading && !report ? (
        <WaitingLine className="py-8">{t('tokens.usage.loading')}</WaitingLine>
      ) : report && report.total > 0 ? (
        <Report report={report} />
      ) : (
        <TokenUsageEmpty days={days} />
      )}
    </section>
  )
}

/** Keeps the last report while another range loads. */
function useUsage(days: number) {
  const [report, setReport] = useState<TokenUsageReport | null>(null)
  const [isLoading, setLoading] = useState(true)
  // Null means no failure, and an empty string means a failure without a message.
  const [error, setError] = useState<string | null>(null)
  useEffect(() => {
    // Belongs to this one run of the effect. Switching from 7 to 30 days sets the old run's flag
    // to false, so a late answer for 7 days can't replace the report for 30.
    let isCurrent = true
    setLoading(true)
    setError(null)
    // `finally` checks the flag as well; otherwise the end of an outdated request would clear the
    // loading state of the one still running.
    api.tokens
      .usage(days)
      .then(
        (answer) => isCurrent && setReport(answer),
        (error) => isCurrent && setError(messageOf(error, '')),
      )
      .finally(() => isCurrent && setLoading(false))
    return () => {
      isCurrent = false
    }
  }, [days])

  return { report, isLoading, error }
}

/**
 * `days` comes from the report and not from the current choice. While another range loads, the
 * comparison text therefore still fits the figures shown.
 */
function Report({ report: { total, prevTotal, days, series, byToken } }: { report: TokenUsageReport }) {
  const { t } = useTranslation()
  return (
    <>
      <p className="mt-3 flex items-baseline gap-2">
        <span className="font-semibold text-3xl tabular-nums">{formatCompactCount(total)}</span>
        <span className="text-tertiary">{t('tokens.usage.callsUnit')}</span>
        <UsageTrendBadge {...computeUsageTrend(total, prevTotal)} />
      </p>
      <p className="text-sm text-tertiary">{t('tokens.usage.compareHint', { n: days })}</p>
      <TokenUsageChart series={series} />
      {byToken.length > 0 && <TokenUsageRanking byToken={byToken} total={total} />}
    </>
  )
}

/**
 * Receives the whole trend through the spread but needs only its kind and label. The label is
 * already formatted, with sign and percent.
 */
function UsageTrendBadge({ kind, label }: Pick<UsageTrend, 'kind' | 'label'>) {
  const { tone, Icon } = trendStyles[kind]
  return (
    <Badge tone={tone} className="gap-1 self-center">
      <Icon aria-hidden className="size-2.5" />
      {label}
    </Badge>
  )
}

/**
 * Takes the first five entries in the order of the report; nothing here sorts them. Shares refer
 * to the total of all requests, so the five need not add up to 100%.
 */
function TokenUsageRanking({ byToken, total }: Pick<TokenUsageReport, 'byToken' | 'total'>) {
  const { t } = useTranslation()
  return (
    <>
      <h5 className="mt-4 mb-1.5 flex items-center gap-1.5 font-medium text-secondary text-sm">
        <Trophy className="size-3.5 text-tertiary" />
        {t('tokens.usage.topTitle')}
      </h5>
      <ol className="space-y-1 text-sm">
        {byToken.slice(0, 5).map(({ tokenId, name, count }) => {
          // The zero check prevents a division by zero. With 3 of 1000 requests the share is 0.3%:
          // the text says 0%, but the bar is drawn 2% wide so that it stays visible.
          const share = total === 0 ? 0 : (count / total) * 100
          return (
            <li key={tokenId} className="flex items-center gap-3">
              <span className="w-32 truncate">{name}</span>
              <span aria-hidden className="h-1.5 flex-1 overflow-hidden rounded-full bg-surface">
                <span style={{ width: `${Math.max(share, 2)}%` }} className="block h-full rounded-full bg-accent" />
              </span>
              <span className="w-12 text-right tabular-nums">{formatCompactCount(count)}</span>
              <span className="w-9 text-right text-tertiary tabular-nums">{Math.round(share)}%</span>
            </li>
          )
        })}
      </ol>
    </>
  )
}

function TokenUsageEmpty({ days }: { days: number }) {
  const { t } = useTranslation()
  return (
    <p className="flex items-center justify-center gap-2 py-6 text-center text-tertiary">
      <Zap className="size-4 text-faint" />
      {t('tokens.usage.empty', { n: days })}
    </p>
  )
}
