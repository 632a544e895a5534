/*
 * Renders the column beside the list on wide screens, with a calendar button, totals, the mood
 * filter and the distribution of moods. It keeps no state: a chosen mood goes to the parent and
 * comes back as `moodFilter`. The totals come from `stats`, but the distribution is counted here
 * from the moments passed in, so the two can cover different sets.
 */
import { CalendarDays, ChevronRight } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { DiaryPost, DiaryStats } from '@/api/routes/diary'
import { MOMENT_MOODS, momentMoodEmoji } from '../moods'
import '@/diary/texts'

interface MomentsStatsSidebarProps {
  /**
   * While this is `null`, the section with the totals is left out.
   */
  stats: DiaryStats | null
  /** `''` for all. */
  moodFilter: string
  /**
   * Receives `''` from the button for all moods, and also when the active mood is clicked a second
   * time.
   */
  onMoodFilterChange(mood: string): void
  onOpenCalendar(): void
  /**
   * The basis of the distribution. In the timeline these are the loaded moments, so the bars
   * follow the active filters and change when more pages are loaded.
   */
  recentItems: readonly DiaryPost[]
}

/**
 * Limits the number of rows only. The shares still refer to all moments passed in.
 */
const maxMoods = 6

export function MomentsStatsSidebar({
  stats,
  moodFilter,
  onMoodFilterChange,
  onOpenCalendar,
  recentItems,
}: MomentsStatsSidebarProps) {
  const { t } = useTranslation()
  const counts = new Map<string, number>()
  // Moments without a mood aren't counted here but remain part of the total for the bars. With 20
  // moments, of which 5 share a mood, its bar is 25% wide, and the bars together may stay below
  // 100%.
  for (const { mood } of recentItems) if (mood) counts.set(mood, (counts.get(mood) ?? 0) + 1)
  // Spreading the map gives a new array that can be sorted in place. Moods with equal counts keep
  // the order in which they first appear in the list. A row exists only if at least one moment
  // does, so the division for its width never has a zero below.
  const moods = [...counts].sort(([, a], [, b]) => b - a).slice(0, maxMoods)
  return (
    <aside className="w-75 shrink-0 divide-y divide-line overflow-y-auto border-line border-l px-5 max-lg:hidden">
      <button type="button" onClick={onOpenCalendar} className="flex w-full items-center gap-3 py-4 text-left">
        <CalendarDays className="size-5 text-accent" />
        <span className="min-w-0 flex-1">
          <span className="block font-medium">{t('diary.calendarTitle')}</span>
          <span className="block text-sm text-tertiary">{t('diary.calendarSubtitle')}</span>
        </span>
        <ChevronRight className="size-4 text-faint" />
      </button>
      {stats && (
        <section className="py-4">
          <h2 className="ui-caption pb-2">{t('diary.statsTitle')}</h2>
          <dl className="grid grid-cols-2">
            {[
              [t('diary.statsTotal'), stats.total],
              [t('diary.statsToday'), stats.todayCount],
            ].map(([label, value]) => (
              <div key={label} className="flex flex-col-reverse">
                <dt className="text-sm text-tertiary">{label}</dt>
                <dd className="font-semibold text-2xl tabular-nums">{value}</dd>
              </div>
            ))}
          </dl>
        </section>
      )}
      <section className="py-4">
        <h2 className="ui-caption pb-2">{t('diary.moodFilterTitle')}</h2>
        <button
          type="button"
          aria-pressed={moodFilter === ''}
          onClick={() => onMoodFilterChange('')}
          className="pb-2 text-tertiary hover:text-primary aria-pressed:font-medium aria-pressed:text-primary"
        >
          {t('diary.filterMoodAll')}
        </button>
        <div className="grid grid-cols-4 gap-1">
          {MOMENT_MOODS.map(({ value, emoji, labelKey }) => (
            <button
              key={value}
              type="button"
              title={t(labelKey)}
              aria-label={t(labelKey)}
              aria-pressed={moodFilter === value}
              onClick={() => onMoodFilterChange(moodFilter === value ? '' : value)}
              className="grid h-10 place-items-center rounded-button text-xl transition-transform hover:bg-hover aria-pressed:scale-110 aria-pressed:bg-accent-muted"
            >
              {emoji}
            </button>
          ))}
        </div>
      </section>
      {moods.length > 0 && (
        <section className="py-4">
          <h2 className="ui-caption pb-2">{t('diary.moodDistribution')}</h2>
          <ul className="space-y-1.5">
            {moods.map(([mood, count]) => (
              <li key={mood} className="flex items-center gap-3">
                <span className="w-5">{momentMoodEmoji(mood)}</span>
                <span aria-hidden className="h-1 flex-1 overflow-hidden rounded-full bg-hover">
                  <span
                    style={{ width: `${Math.min(100, (count / recentItems.length) * 100)}%` }}
                    className="block h-full rounded-full bg-accent"
                  />
                </span>
                <span className="w-5 text-right text-sm text-tertiary tabular-nums">{count}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </aside>
  )
}
