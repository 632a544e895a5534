export type RepeatFrequency = 'day' | 'week' | 'month' | 'year'

/** A "custom" repeat rule with a value in every field, for the editor. */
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

/** The stored form, with only those fields that the frequency uses. */
export type TaskRepeatRule = Partial<RepeatRuleDraft>

/** Returns an empty rule for invalid input; never throws. */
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

export function toStoredRepeatRule(input: unknown): string | null {
  const rule = parseRepeatRule(input)
  return Object.keys(rule).length > 0 ? serializeRepeatRule(rule) : null
}
