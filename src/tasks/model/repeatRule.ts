export type RepeatFrequency = 'day' | 'week' | 'month' | 'year'

/** The rule of a "custom" series, with a value in every field, as the editor needs it. */
export interface RepeatRuleDraft {
  calendar: 'gregorian' | 'lunar'
  frequency: RepeatFrequency
  interval: number
  /** 0 is Sunday. */
  weekdays: number[]
  monthDay: number
  yearMonth: number
  yearDay: number
  lunarMonth: number
  lunarDay: number
}

/** As it is stored: only the fields that its frequency reads. */
export type TaskRepeatRule = Partial<RepeatRuleDraft>

/** Never fails: what can't be read is no rule. */
export function parseRepeatRule(stored: unknown): TaskRepeatRule {
  let value = stored
  if (typeof stored === 'string') {
    try {
      value = JSON.parse(stored)
    } catch {
      return {}
    }
  }
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as TaskRepeatRule) : {}
}

export const serializeRepeatRule = (rule: TaskRepeatRule) => JSON.stringify(rule)

/** The one form in which rules are stored. */
export function storedRepeatRule(given: unknown): string | null {
  const rule = parseRepeatRule(given)
  return Object.keys(rule).length > 0 ? serializeRepeatRule(rule) : null
}
