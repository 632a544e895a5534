/*
 * Edits how a task repeats and when the repetition ends. Values are read from the task, and edits
 * go out through save as partial changes; apart from text being typed and an end mode that has no
 * value yet, nothing is kept here. The simple kinds store a kind and an interval, while the custom
 * kind stores a whole rule as JSON, which is read into a draft, changed and serialized again for
 * each edit. The end condition is stored separately from the rule, so it applies to simple and
 * custom kinds alike.
 */
import clsx from 'clsx'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task, TaskChange, TaskRepeatKind } from '@/api/routes/tasks'
import { resolvedLanguage, type TextKey } from '@/i18n'
import { Input } from '@/ui/Input'
import { Select } from '@/ui/Select'
import { useSaveOnBlur } from '@/ui/useSaveOnBlur'
import { DateField } from '../detail/DateField'
import { clampTaskInteger, taskDueDay } from '../model/fields'
import { lunarDayName, lunarMonthName, toLunarDate } from '../model/lunar'
import {
  buildRepeatRule,
  getRepeatEndMode,
  parseRepeatEndCount,
  type RepeatEndMode,
  readRepeatRuleDraft,
} from '../model/repeat'
import { type RepeatRuleDraft, serializeRepeatRule } from '../model/repeatRule'
import '../texts'

interface RepeatEditorProps {
  task: Task
  /**
   * Receives only the fields to change; the others are expected to stay as they are.
   */
  save(change: TaskChange): void
}

/**
 * Also the order of the options.
 */
const repeatKinds: readonly TaskRepeatKind[] = ['none', 'daily', 'weekly', 'monthly', 'yearly', 'custom']
/**
 * Text keys of the units after the interval field. "none" and "custom" have no entry, so the kind
 * must be narrowed before the lookup.
 */
const unitsByRule = { daily: 'days', weekly: 'weeks', monthly: 'months', yearly: 'years' } as const
const unitsByFrequency = { day: 'days', week: 'weeks', month: 'months', year: 'years' } as const

export function RepeatEditor({ task, save }: RepeatEditorProps) {
  const { t } = useTranslation()
  const rule = task.repeatRule || 'none'
  // Without a due day the kind can't be changed, but the fields of a rule that is already set are
  // still shown.
  const canRepeat = taskDueDay(task) !== null
  const endMode = getRepeatEndMode(task)

  // Fields that belong to another kind are reset in the same change, so that no custom JSON stays
  // behind a simple kind. Changing between repeating kinds leaves the end condition alone; only
  // "none" clears it.
  const chooseRule = (repeatRule: TaskRepeatKind) => {
    if (repeatRule === 'none') {
      save({ repeatRule, repeatInterval: 1, repeatEndDate: null, repeatEndCount: null, repeatRuleJson: null })
    } else if (repeatRule === 'custom') {
      // A complete rule is stored at once, so the custom kind has its JSON even if the user edits
      // nothing further. After a simple kind the stored JSON is null, and the draft starts from
      // what the reader makes of that.
      const draft = readRepeatRuleDraft(task.repeatRuleJson)
      save({ repeatRule, repeatRuleJson: serializeRepeatRule(buildRepeatRule(draft)) })
    } else save({ repeatRule, repeatInterval: task.repeatInterval || 1, repeatRuleJson: null })
  }
  return (
    <div className="space-y-2">
      <h3 className="ui-caption">{t('tasks.repeat.title')}</h3>
      <Select
        aria-label={t('tasks.repeat.title')}
        value={rule}
        disabled={!canRepeat}
        options={repeatKinds.map((value) => ({ value, label: t(`tasks.repeat.${value}`) }))}
        onValueChange={chooseRule}
      />
      {!canRepeat && rule === 'none' && <p className="text-quaternary text-sm">{t('tasks.repeat.needDueDate')}</p>}
      {rule !== 'none' && rule !== 'custom' && (
        <LabeledRow label={t('tasks.repeat.every')}>
          <NumberField
            label={t('tasks.repeat.every')}
            value={task.repeatInterval || 1}
            max={999}
            onChange={(repeatInterval) => save({ repeatInterval })}
          />
          {t(`tasks.repeat.${unitsByRule[rule]}`)}
        </LabeledRow>
      )}
      {rule === 'custom' && <CustomRule task={task} save={save} />}
      {rule !== 'none' && <EndCondition task={task} mode={endMode} save={save} />}
    </div>
  )
}

/**
 * Fields of the custom kind. The calendar decides which of them are shown: the Gregorian one
 * offers a frequency with matching day fields, the lunar one repeats by lunar years on a lunar
 * month and day.
 */
function CustomRule({ task, save }: RepeatEditorProps) {
  const { t } = useTranslation()
  // Read from the stored rule on each render, so there is no local copy that could differ from the
  // task.
  const draft = readRepeatRuleDraft(task.repeatRuleJson)
  const isChinese = resolvedLanguage() === 'zh-CN'
  // Lays the changed fields over the current draft and saves the whole rule. Fields changed
  // together must go into one call: a second call in the same render would start from the old
  // draft and undo the first.
  const change = (fields: Partial<RepeatRuleDraft>) =>
    save({ repeatRuleJson: serializeRepeatRule(buildRepeatRule(draft, fields)) })

  // Called as a function instead of being used as a component. A component defined here would be a
  // new type on each render, so React would remount the input and drop the text being typed.
  const renderNumberField = (name: 'interval' | 'monthDay' | 'yearMonth' | 'yearDay', max: number, label: string) => (
    <NumberField label={label} value={draft[name]} max={max} onChange={(value) => change({ [name]: value })} />
  )

  const isLunar = draft.calendar === 'lunar'

  // Switching to the lunar calendar takes month and day from the due day, so that the rule starts
  // on the date the task already has. Without a due day, or when switching back, only the calendar
  // changes and the other draft fields are kept.
  const chooseCalendar = (calendar: RepeatRuleDraft['calendar']) => {
    const due = taskDueDay(task)
    if (calendar !== 'lunar' || !due) {
      change({ calendar })
      return
    }
    const { month, day } = toLunarDate(due)
    change({ calendar, lunarMonth: month, lunarDay: day })
  }
  return (
    <>
      <LabeledRow label={t('tasks.repeat.calendar')}>
        <Select
          aria-label={t('tasks.repeat.calendar')}
          value={draft.calendar}
          options={(['gregorian', 'lunar'] as const).map((value) => ({ value, label: t(`tasks.repeat.${value}`) }))}
          onValueChange={chooseCalendar}
        />
      </LabeledRow>
      <LabeledRow label={t('tasks.repeat.every')}>
        {renderNumberField('interval', 999, t('tasks.repeat.every'))}
        {isLunar ? (
          t('tasks.repeat.lunarYears')
        ) : (
          <Select
            aria-label={t('tasks.repeat.every')}
            value={draft.frequency}
            options={(['day', 'week', 'month', 'year'] as const).map((value) => ({
              value,
              label: t(`tasks.repeat.${unitsByFrequency[value]}`),
            }))}
            onValueChange={(frequency) => change({ frequency })}
          />
        )}
      </LabeledRow>
      {!isLunar && draft.frequency === 'week' && (
        <LabeledRow label={t('tasks.repeat.onDays')}>
          <span className="flex gap-1">
            {[0, 1, 2, 3, 4, 5, 6].map((day) => {
              const isSelected = draft.weekdays.includes(day)
              // Pressing a day toggles it: with [1, 3], pressing 3 gives [1] and pressing 5 gives
              // [1, 3, 5]. New days are appended, so the list isn't sorted here. A new array is
              // built because the draft must not be changed in place.
              const weekdays = isSelected ? draft.weekdays.filter((one) => one !== day) : [...draft.weekdays, day]
              return (
                <button
                  key={day}
                  type="button"
                  aria-pressed={isSelected}
                  onClick={() => change({ weekdays })}
                  className={clsx(
                    'size-7 rounded-full text-sm',
                    isSelected ? 'bg-accent-strong text-inverse' : 'bg-hover text-secondary',
                  )}
                >
                  {t(`tasks.repeat.weekday${day}` as TextKey)}
                </button>
              )
            })}
          </span>
        </LabeledRow>
      )}
      {!isLunar && draft.frequency === 'month' && (
        <LabeledRow label={t('tasks.repeat.monthlyDay')}>
          {renderNumberField('monthDay', 31, t('tasks.repeat.monthlyDay'))}
          {t('tasks.repeat.day')}
        </LabeledRow>
      )}
      {!isLunar && draft.frequency === 'year' && (
        <LabeledRow label={t('tasks.repeat.yearlyDate')}>
          {renderNumberField('yearMonth', 12, t('tasks.repeat.month'))}
          {t('tasks.repeat.month')}
          {renderNumberField('yearDay', 31, t('tasks.repeat.day'))}
          {t('tasks.repeat.day')}
        </LabeledRow>
      )}
      {isLunar && (
        <LabeledRow label={t('tasks.repeat.lunarDate')}>
          <Select
            aria-label={t('tasks.repeat.month')}
            value={String(draft.lunarMonth)}
            options={countTo(12).map((month) => ({
              value: String(month),
              label: lunarMonthName(month, isChinese),
            }))}
            onValueChange={(value) => change({ lunarMonth: Number(value) })}
          />
          <Select
            aria-label={t('tasks.repeat.day')}
            value={String(draft.lunarDay)}
            options={countTo(30).map((day) => ({ value: String(day), label: lunarDayName(day, isChinese) }))}
            onValueChange={(value) => change({ lunarDay: Number(value) })}
          />
        </LabeledRow>
      )}
    </>
  )
}

/**
 * Counts from 1: countTo(3) gives [1, 2, 3].
 */
const countTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1)

/**
 * Chooses between no end, an end date and a number of repetitions. The date and the count exclude
 * each other, so saving one sets the other to null.
 */
function EndCondition({ task, mode: storedMode, save }: RepeatEditorProps & { mode: RepeatEndMode }) {
  const { t } = useTranslation()
  /** The selected mode, which isn't stored until a date or number is entered. */
  const [chosenMode, setChosenMode] = useState<RepeatEndMode>('never')
  // A stored end wins over the local choice. The local one matters while nothing is stored, for
  // example after choosing "date" and before entering one; without it the select would jump back
  // to "never" and the date field would not appear.
  const mode = storedMode === 'never' ? chosenMode : storedMode
  const labelKeys = { never: 'endNever', date: 'endByDate', count: 'endByCount' } as const
  return (
    <>
      <LabeledRow label={t('tasks.repeat.endCondition')}>
        <Select
          aria-label={t('tasks.repeat.endCondition')}
          value={mode}
          options={(['never', 'date', 'count'] as const).map((value) => ({
            value,
            label: t(`tasks.repeat.${labelKeys[value]}`),
          }))}
          onValueChange={(next) => {
            setChosenMode(next)
            // Clearing both values lets the new choice take effect. Going from a stored date to
            // "count" removes the date, and the count field then starts empty.
            save({ repeatEndDate: null, repeatEndCount: null })
          }}
        />
      </LabeledRow>
      {mode === 'date' && (
        <LabeledRow label={t('tasks.repeat.endDate')}>
          <DateField
            type="date"
            label={t('tasks.repeat.endDate')}
            value={task.repeatEndDate ?? ''}
            onChange={(value) => save({ repeatEndDate: value || null, repeatEndCount: null })}
          />
        </LabeledRow>
      )}
      {mode === 'count' && (
        <>
          <LabeledRow label={t('tasks.repeat.endByCount')}>
            <CountField
              count={task.repeatEndCount}
              onChange={(repeatEndCount) => save({ repeatEndDate: null, repeatEndCount })}
            />
          </LabeledRow>
          <p className="text-quaternary text-xs">{t('tasks.repeat.endCountHint')}</p>
        </>
      )}
    </>
  )
}

/**
 * Text field for the number of repetitions. Unlike NumberField it can be empty, which is how a
 * missing count is shown.
 */
function CountField({ count, onChange }: { count: number | null; onChange(count: number | null): void }) {
  const { t } = useTranslation()
  const field = useSaveOnBlur(count ? String(count) : '', (text) => onChange(parseRepeatEndCount(text)))
  return (
    <Input
      {...field}
      inputMode="numeric"
      placeholder={t('tasks.repeat.endCountPlaceholder')}
      aria-label={t('tasks.repeat.endByCount')}
      className="w-24"
    />
  )
}

/**
 * Accepts whole numbers from 1 to max.
 */
interface NumberFieldProps {
  label: string
  value: number
  max: number
  onChange(value: number): void
}

/** Saves on blur, so that typing "12" doesn't save 1 first. */
function NumberField({ label, value, max, onChange }: NumberFieldProps) {
  // The min and max attributes don't keep users from typing other values, so the limits are
  // applied to the text again before it is passed on.
  const field = useSaveOnBlur(String(value), (text) => onChange(clampTaskInteger(text, 1, max, 1)))
  return <Input {...field} type="number" min={1} max={max} aria-label={label} className="w-18" />
}

/**
 * The label is plain text that isn't tied to the control, so the controls inside need an
 * aria-label of their own.
 */
function LabeledRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="grid grid-cols-[92px_1fr] items-center gap-2 text-secondary text-sm">
      <span className="text-tertiary">{label}</span>
      <div className="flex min-w-0 items-center gap-2">{children}</div>
    </div>
  )
}
