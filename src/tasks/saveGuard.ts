/*
 * Puts a layer around the API's task calls. Creations and updates both get their repeat rule
 * normalized, but only failed updates are reported here, as a toast. The error is thrown on in
 * either case, so callers still have to handle it.
 */
import { api } from '@/api'
import { wrapApiMember } from '@/api/middleware'
import type { Task } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { toStoredRepeatRule } from './model/repeatRule'

const installedFlag = '__SORNA_TASK_UPDATE_SAFETY_BRIDGE_V1__'

/** Wraps task updates: normalizes custom repeat rules, and reports rejected changes to the user. */
export function installTaskUpdateSafety(): void {
  const globals = window as unknown as Record<string, unknown>
  // The flag is on `window`, so it also holds if this module is evaluated again. A second wrapper
  // would show each error twice.
  if (globals[installedFlag]) return
  globals[installedFlag] = true
  wrapApiMember(api, 'createTask', (create) => (task) => create(withNormalizedRepeatRule(task)))
  wrapApiMember(api, 'updateTask', (update) => async (id, changes, base) => {
    try {
      // Called synchronously, so that an update and an immediately following completion are sent in order.
      return await update(
        id,
        withNormalizedRepeatRule(changes),
        typeof base === 'object' ? withNormalizedRepeatRule(base) : base,
      )
    } catch (error) {
      const names = Object.keys(changes)
      // `{ startDate, dueDate }` gives no toast, but `{ dueDate, priority }` does, because every
      // name must be a date. A description suffices alone, whatever else changed with it. Empty
      // changes count as dates, since `every` is true for an empty list.
      const isTextOrDate = 'description' in changes || names.every((name) => name === 'startDate' || name === 'dueDate')
      // The panel reports that the task was deleted, and keeps the text.
      const isTitleOfDeletedTask = 'title' in changes && statusOf(error) === 404
      if (!isTextOrDate && !isTitleOfDeletedTask) {
        const isRepeatRule = 'repeatRule' in changes || 'repeatRuleJson' in changes
        const failure = t(isRepeatRule ? 'tasks.ruleSaveFailed' : 'tasks.saveFailed')
        toast.error(failure + t('common.colon') + taskSaveErrorText(error))
      }
      throw error
    }
  })
}

type RepeatRuleFields = object & { repeatRuleJson?: Task['repeatRuleJson'] }

/**
 * Tests for the key, not its value: an explicit null is normalized too, while fields without the
 * key are returned as the same object, so that an update doesn't gain a change.
 */
export const withNormalizedRepeatRule = <T extends RepeatRuleFields>(fields: T): T =>
  'repeatRuleJson' in fields ? { ...fields, repeatRuleJson: toStoredRepeatRule(fields.repeatRuleJson) } : fields

function taskSaveErrorText(error: unknown): string {
  const { message, error: errorText } = (error ?? {}) as { message?: unknown; error?: unknown }
  // Rejections that aren't an `Error` may be plain objects, whose `error` text is preferred to
  // `message`. Anything but a non-empty string ends in the general text.
  const text = error instanceof Error ? message : (errorText ?? message)
  return typeof text === 'string' && text ? text : t('tasks.notAccepted')
}
