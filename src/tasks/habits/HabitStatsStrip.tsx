/*
 * Lists the totals and the streak of the habits by name, or renders nothing while `stats` is null.
 */
import { useTranslation } from 'react-i18next'
import type { HabitStats } from '@/api/routes/habits'
import '../texts'

/**
 * Each name is a key of `HabitStats` and also the end of its translation key; the order is the one
 * on screen.
 */
const figures = ['totalCheckins', 'checkinDays', 'currentStreak'] as const

export function HabitStatsStrip({ stats }: { stats: HabitStats | null }) {
  const { t } = useTranslation()
  if (!stats) return null
  return (
    <dl className="flex flex-wrap gap-x-10 gap-y-2">
      {figures.map((name) => (
        <div key={name}>
          <dt className="text-sm text-tertiary">{t(`habits.stats.${name}`)}</dt>
          <dd className="font-semibold text-lg tabular-nums">{stats[name]}</dd>
        </div>
      ))}
    </dl>
  )
}
