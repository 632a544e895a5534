/*
 * Draws daily request counts as an SVG bar chart with HTML labels on top. `createUsageBars` does
 * the geometry in the units of the view box, and the labels turn the same units into percentages,
 * so both stay aligned at any size. Hovering or focusing a day stores it in `activeDay`, which
 * recolours its bar and shows its count.
 */
import clsx from 'clsx'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TokenUsageReport } from '@/api/routes/accounts'
import { formatNumericDay } from '@/lib/formatDate'
import { createUsageBars, usageChartLayout } from './tokenUsage'
import './texts'

const { width, height, sideMargin, top, plotHeight, baselineY, labelY } = usageChartLayout

export function TokenUsageChart({ series }: Pick<TokenUsageReport, 'series'>) {
  const { t } = useTranslation()
  // Holds the day and not its index or bar, so after a change of `series` it can only match a bar
  // of the same day.
  const [activeDay, setActiveDay] = useState<string | null>(null)
  const bars = createUsageBars(series)
  // Days without requests never get a number above them, although they can still be hovered and
  // focused.
  const activeBar = bars.find(({ day, count }) => day === activeDay && count > 0)
  // The view box is stretched to the container without keeping its proportions. Each day has a
  // transparent rectangle over the full plot height, so that pointing anywhere in its slot works
  // even when the visible bar is just 1.5 units high.
  return (
    <div className="relative mt-2 h-32 sm:h-36">
      <svg
        role="img"
        aria-label={t('tokens.usage.chartAria')}
        viewBox={`0 0 ${width} ${height}`}
        preserveAspectRatio="none"
        className="size-full"
      >
        {[0.25, 0.5, 0.75].map((part) => (
          <line
            key={part}
            x1={sideMargin}
            x2={width - sideMargin}
            y1={baselineY - part * plotHeight}
            y2={baselineY - part * plotHeight}
            stroke="currentColor"
            strokeDasharray="2 4"
            opacity={0.06}
          />
        ))}
        {bars.map((bar) => (
          // biome-ignore lint/a11y/noStaticElementInteractions: it only shows its number
          <g
            key={bar.day}
            tabIndex={0}
            aria-label={`${formatNumericDay(bar.day)}: ${bar.count}`}
            onPointerEnter={() => setActiveDay(bar.day)}
            onPointerLeave={() => setActiveDay(null)}
            onFocus={() => setActiveDay(bar.day)}
            onBlur={() => setActiveDay(null)}
            className="outline-none"
          >
            <rect x={bar.slotLeft} y={top} width={bar.slotWidth} height={plotHeight} fill="transparent" />
            <rect
              x={bar.left}
              y={baselineY - bar.height}
              width={bar.width}
              height={bar.height}
              rx={bar.count > 0 ? 1.5 : 0}
              className={
                bar.count === 0 ? 'fill-line-strong' : bar.day === activeDay ? 'fill-accent-strong' : 'fill-accent'
              }
            />
          </g>
        ))}
      </svg>
      {bars
        .filter(({ isLabelled }) => isLabelled)
        .map((bar) => (
          <Label key={bar.day} x={bar.slotLeft + bar.slotWidth / 2} y={labelY} className="text-tertiary">
            {formatNumericDay(bar.day)}
          </Label>
        ))}
      {activeBar && (
        <Label
          x={activeBar.slotLeft + activeBar.slotWidth / 2}
          y={baselineY - activeBar.height - 4}
          className="font-semibold text-primary"
        >
          {activeBar.count}
        </Label>
      )}
    </div>
  )
}

/** HTML instead of SVG text, which would be stretched with the chart. `x`: centre, `y`: bottom. */
function Label({ x, y, className, children }: { x: number; y: number; className: string; children: string | number }) {
  // Converts chart units to percentages of the container. For `x` = 300 of 600 the centre sits at
  // 50%, and for `y` = 135 of 140 the bottom edge lies about 3.6% above the container's. It is
  // hidden from screen readers because each bar has its own label with day and count.
  return (
    <span
      aria-hidden
      style={{ left: `${(x / width) * 100}%`, bottom: `${(1 - y / height) * 100}%` }}
      className={clsx(
        'pointer-events-none absolute -translate-x-1/2 whitespace-nowrap text-2xs leading-none',
        className,
      )}
    >
      {children}
    </span>
  )
}
