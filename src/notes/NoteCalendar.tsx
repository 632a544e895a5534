/*
 * Draws one month as a grid of day buttons and lets the parent filter notes by a day. The visible
 * month is local state, while the selected day and the counts belong to the parent, so browsing
 * months doesn't change the filter. Day keys link everything: the same string identifies a button,
 * looks up its count, marks the selection and is passed to `onSelect`.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useToday } from '@/lib/clock'
import { IconButton } from '@/ui/IconButton'
import { getCalendarDays, monthOf, moveMonth } from './calendarDays'
import './texts'

interface NoteCalendarProps {
  /** YYYY-MM-DD */
  selectedDate: string | null
  onSelect(day: string): void
  onClear(): void
  /**
   * Keyed like `selectedDate`. Days without an entry count as 0.
   */
  dateCounts: ReadonlyMap<string, number>
}

/**
 * Sunday comes first, and this order has to match the columns that `getCalendarDays` fills.
 */
const weekdays = ['weekSun', 'weekMon', 'weekTue', 'weekWed', 'weekThu', 'weekFri', 'weekSat'] as const

/** Month calendar that shows how many notes were changed on each day. */
export function NoteCalendar({ selectedDate, onSelect, onClear, dateCounts }: NoteCalendarProps) {
  const { t } = useTranslation()
  // Starts at the current month, even if `selectedDate` lies in another one.
  const [visibleMonth, setVisibleMonth] = useState(() => monthOf(new Date()))
  const today = useToday()
  // Months count from 0, so month 6 is displayed as 7.
  const title = `${visibleMonth.year}${t('noteList.calendarYear')}${visibleMonth.month + 1}${t('noteList.calendarMonth')}`
  return (
    <div className="shrink-0 border-line border-b px-3 pb-2">
      <div className="flex items-center">
        <IconButton label={t('notes.calendar.previous')} onClick={() => setVisibleMonth(moveMonth(visibleMonth, -1))}>
          <ChevronLeft />
        </IconButton>
        <button
          type="button"
          title={t('notes.calendar.today')}
          onClick={() => setVisibleMonth(monthOf(new Date()))}
          className="h-7 flex-1 rounded-button font-medium text-sm hover:bg-hover"
        >
          {title}
        </button>
        <IconButton label={t('notes.calendar.next')} onClick={() => setVisibleMonth(moveMonth(visibleMonth, 1))}>
          <ChevronRight />
        </IconButton>
      </div>
      <div className="mt-1 grid grid-cols-7 gap-y-0.5 text-center">
        {weekdays.map((day) => (
          <span key={day} className="py-0.5 text-2xs text-quaternary">
            {t(`noteList.${day}`)}
          </span>
        ))}
        {getCalendarDays(visibleMonth).map(({ key, dayOfMonth, isInMonth }) => {
          // Days of neighbouring months that fill up the grid show no count, even if notes were
          // changed on them. They can still be selected.
          const count = isInMonth ? (dateCounts.get(key) ?? 0) : 0
          const isSelected = key === selectedDate
          // A click on the selected day clears the filter. Selection takes precedence over the
          // colour of today, which in turn takes precedence over the dimming of days outside the
          // month. From 100 notes on, the visible number is "99+", while the label for screen
          // readers keeps the exact count.
          return (
            <button
              key={key}
              type="button"
              aria-pressed={isSelected}
              aria-label={count > 0 ? `${key}, ${t('common.noteCount', { count })}` : key}
              onClick={() => (isSelected ? onClear() : onSelect(key))}
              className={clsx(
                'mx-auto flex size-8 flex-col items-center justify-center rounded-button text-sm leading-[14px]',
                isSelected
                  ? 'bg-accent-strong text-inverse'
                  : [
                      'hover:bg-hover',
                      key === today
                        ? 'font-semibold text-accent-strong'
                        : isInMonth
                          ? 'text-primary'
                          : 'text-quaternary',
                    ],
              )}
            >
              {dayOfMonth}
              {count > 0 && (
                <span className={clsx('text-[9px] leading-[9px]', !isSelected && 'font-normal text-quaternary')}>
                  {count > 99 ? '99+' : count}
                </span>
              )}
            </button>
          )
        })}
      </div>
      {selectedDate && (
        <div className="mt-1.5 flex items-center text-sm text-tertiary">
          <span className="flex-1">
            {t('noteList.filterDate')}: {selectedDate}
          </span>
          <button type="button" onClick={onClear} className="rounded-button px-1.5 text-accent-strong hover:bg-hover">
            {t('noteList.clearFilter')}
          </button>
        </div>
      )}
    </div>
  )
}
