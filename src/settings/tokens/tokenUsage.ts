/*
 * Turns raw request counts into what the usage views display: a trend against the previous period,
 * short number texts and bar geometry. The sizes are view box units, shared with the chart through
 * `usageChartLayout`.
 */
import { formatNumber } from '@/lib/formatDate'

export interface UsageTrend {
  kind: 'up' | 'down' | 'flat'
  label: string
  /** Percent. Infinity if there were no requests before. */
  pct: number
}

export const TOKEN_USAGE_DAY_RANGES = [7, 30, 90] as const
const width = 600
const sideMargin = 4
const top = 14
const plotHeight = 108
const baselineY = top + plotHeight
export const usageChartLayout = { width, height: 140, sideMargin, top, plotHeight, baselineY, labelY: 135 }

export function computeUsageTrend(total: number, prevTotal: number): UsageTrend {
  if (prevTotal === 0) {
    return total === 0
      ? { kind: 'flat', label: '—', pct: 0 }
      : { kind: 'up', label: '+∞', pct: Number.POSITIVE_INFINITY }
  }
  const pct = ((total - prevTotal) / prevTotal) * 100
  // Anything below half a percent would round to 0 and read as +0% or -0%, so it counts as flat.
  if (Math.abs(pct) < 0.5) return { kind: 'flat', label: '0%', pct }
  // `Math.round` takes -2.5 to -2. Rounding the absolute value and restoring the sign gives -3,
  // which mirrors +3 for 2.5.
  const rounded = Math.sign(pct) * Math.round(Math.abs(pct))
  return pct > 0 ? { kind: 'up', label: `+${rounded}%`, pct } : { kind: 'down', label: `${rounded}%`, pct }
}

export function formatCompactCount(count: number): string {
  if (count < 1000) return String(count)
  if (count < 10_000) return formatNumber(count)
  // One decimal, without a trailing zero: 12345 becomes 12.3 and 10000 becomes 10.
  const formatUnit = (unit: number) => (count / unit).toFixed(1).replace(/\.0$/, '')
  return count < 1_000_000 ? `${formatUnit(1000)}k` : `${formatUnit(1_000_000)}M`
}

interface UsageBar {
  day: string
  count: number
  slotLeft: number
  slotWidth: number
  left: number
  width: number
  height: number
  isLabelled: boolean
}

export function createUsageBars(series: readonly { day: string; count: number }[]): UsageBar[] {
  // The 1 avoids dividing by zero when all counts are 0.
  const maxCount = Math.max(1, ...series.map(({ count }) => count))
  const slotWidth = (width - 2 * sideMargin) / series.length
  const barWidth = Math.max(2, 0.65 * slotWidth)
  // Wider steps keep labels apart. With 30 days, indexes 0, 5 and so on to 25 are labelled, plus
  // 29 as the last.
  const labelStep = series.length <= 7 ? 1 : series.length <= 14 ? 2 : series.length <= 30 ? 5 : 10
  return series.map(({ day, count }, index) => {
    const slotLeft = sideMargin + index * slotWidth
    return {
      day,
      count,
      slotLeft,
      slotWidth,
      left: slotLeft + (slotWidth - barWidth) / 2,
      width: barWidth,
      // Minimum height, so that every day is visible.
      height: Math.max(1.5, (count / maxCount) * plotHeight),
      isLabelled: index % labelStep === 0 || index === series.length - 1,
    }
  })
}
