/*
 * Lets the user filter by a preset period or by a custom range of days. The parent owns the chosen
 * preset and range; this component keeps only the popover state and the two dates being edited.
 * Those dates are filled from `customRange`, and reach the parent through `onChange` when they are
 * applied.
 */
import { CalendarDays } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DayRange } from '@/api/routes/habits'
import type { TextKey } from '@/i18n'
import { Button } from '@/ui/Button'
import { DateInput } from '@/ui/DateInput'
import { Popover } from '@/ui/Popover'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import '@/diary/texts'

export type DatePreset = 'all' | 'today' | 'week' | 'month' | 'custom'

interface DiaryDateFilterBarProps {
  preset: DatePreset
  customRange: DayRange
  onChange(preset: DatePreset, range: DayRange): void
}

/**
 * 'custom' is left out because the popover button stands for it.
 */
const presets: readonly [DatePreset, TextKey][] = [
  ['all', 'diary.filterAll'],
  ['today', 'diary.filterToday'],
  ['week', 'diary.filterWeek'],
  ['month', 'diary.filterMonth'],
]

export function DiaryDateFilterBar({ preset, customRange, onChange }: DiaryDateFilterBarProps) {
  const { t } = useTranslation()
  const id = useId()
  const [isOpen, setOpen] = useState(false)
  const [from, setFrom] = useState('')
  const [to, setTo] = useState('')
  // Runs whenever `customRange` is another object, even one with equal dates. The parent should
  // keep the same object between renders, or dates that are being edited are overwritten.
  useEffect(() => {
    setFrom(customRange.from ?? '')
    setTo(customRange.to ?? '')
  }, [customRange])

  const range = [customRange.from, customRange.to]
  // A range with one end keeps the tilde: only a start of 2026-03-01 reads "2026-03-01 ~". A
  // custom preset without dates falls back to the general label.
  const label =
    preset === 'custom' && (range[0] || range[1])
      ? `${range[0] ?? ''} ~ ${range[1] ?? ''}`.trim()
      : t('diary.filterCustom')

  const apply = () => {
    // Dates in year-month-day form sort correctly as text. From 2026-03-09 to 2026-03-02 is
    // therefore swapped and not passed on as an empty period.
    const [first, last] = from && to && from > to ? [to, from] : [from, to]
    // An empty end is omitted from the object, which leaves the range open on that side.
    onChange('custom', { ...(first && { from: first }), ...(last && { to: last }) })
    setOpen(false)
  }
  return (
    <>
      <SegmentedChoice
        look="plain"
        value={preset}
        options={presets.map(([value, labelKey]) => ({ value, label: t(labelKey) }))}
        onChange={(value) => onChange(value, customRange)}
        className="gap-x-0.5! md:gap-x-0! md:[&>button]:px-2!"
      />
      <Popover
        open={isOpen}
        onOpenChange={setOpen}
        label={t('diary.filterCustom')}
        trigger={
          <Button size="sm" variant="ghost" icon={<CalendarDays />} aria-pressed={preset === 'custom'}>
            {label}
          </Button>
        }
        className="w-64"
      >
        <div className="space-y-3">
          <label htmlFor={`${id}-from`} className="block space-y-1 text-secondary">
            {t('diary.filterFrom')}
            <DateInput id={`${id}-from`} type="date" value={from} max={to || undefined} onChange={setFrom} />
          </label>
          <label htmlFor={`${id}-to`} className="block space-y-1 text-secondary">
            {t('diary.filterTo')}
            <DateInput id={`${id}-to`} type="date" value={to} min={from || undefined} onChange={setTo} />
          </label>
          <div className="flex justify-end gap-2">
            <Button
              size="sm"
              variant="ghost"
              onClick={() => {
                // The fields are emptied here too, because the effect runs only if the parent
                // passes another range object.
                setFrom('')
                setTo('')
                onChange('all', {})
                setOpen(false)
              }}
            >
              {t('diary.filterClear')}
            </Button>
            <Button size="sm" disabled={!from && !to} onClick={apply}>
              {t('diary.filterApply')}
            </Button>
          </div>
        </div>
      </Popover>
    </>
  )
}
