/*
 * Turns tasks into the text of an iCalendar file, with one event per task and its alarms nested
 * inside. `writeTaskCalendar` sets up the calendar and `eventOf` fills each event. The content
 * comes from the tasks and options alone, never from the current time, so that unchanged tasks
 * give an unchanged file.
 */
import ICAL from 'ical.js'
import type { Task } from '@/api/routes/tasks'
import { parseServerTimestamp } from '@/lib/serverTime'
import { taskDueDay } from '@/tasks/model/fields'
import { titleText } from '@/tasks/rows/titleParts'

interface CalendarOptions {
  /** The owner's time zone. Event times have no zone, so every device shows the same clock time. */
  timeZone: string
  includeDescription: boolean
  /**
   * Applies to open tasks without reminders of their own.
   */
  defaultAlarmMinutes: number
}

export type CalendarTask = Pick<
  Task,
  'id' | 'title' | 'description' | 'isCompleted' | 'dueAt' | 'dueDate' | 'updatedAt'
> & {
  /** Minutes before the task is due. */
  reminders: readonly number[]
}

/** Alarms of all-day tasks are relative to this time, in minutes. */
const alarmBase = 9 * 60

/** Creates the calendar file. Equal tasks produce identical files. */
export function writeTaskCalendar(tasks: readonly CalendarTask[], options: CalendarOptions): string {
  const calendar = new ICAL.Component('vcalendar')
  calendar.addPropertyWithValue('version', '2.0')
  calendar.addPropertyWithValue('prodid', '-//sorna-note//tasks//EN')
  calendar.addPropertyWithValue('calscale', 'GREGORIAN')
  calendar.addPropertyWithValue('x-wr-calname', 'sorna-note')
  calendar.addPropertyWithValue('x-wr-timezone', options.timeZone)
  for (const task of tasks) calendar.addSubcomponent(eventOf(task, options))
  // Lines of this format end with CRLF, the last one too.
  return `${calendar.toString()}\r\n`
}

function eventOf(task: CalendarTask, options: CalendarOptions): ICAL.Component {
  const event = new ICAL.Component('vevent')
  // `true` reads the date as UTC, which the format demands for `dtstamp`.
  const lastChange = ICAL.Time.fromJSDate(new Date(parseServerTimestamp(task.updatedAt)), true)
  const summary = stripControls(titleText(task.title))
  event.addPropertyWithValue('uid', `${task.id}@sorna-note`)
  event.addPropertyWithValue('dtstamp', lastChange)
  // "2030-05-03 14:30:20" becomes "2030-05-03T14:30:00", a time without a zone. Tasks without
  // `dueAt` get a mere date, which makes the event last all day.
  event.addPropertyWithValue(
    'dtstart',
    task.dueAt
      ? ICAL.Time.fromDateTimeString(`${task.dueAt.slice(0, 16).replace(' ', 'T')}:00`)
      : ICAL.Time.fromDateString(taskDueDay(task) ?? ''),
  )
  event.addPropertyWithValue('summary', task.isCompleted ? `✓ ${summary}` : summary)
  // Converted line by line, so that the line breaks remain. `stripControls` spares them too.
  const description = task.description.split('\n').map(titleText).join('\n').trim()
  if (options.includeDescription && description) event.addPropertyWithValue('description', stripControls(description))
  event.addPropertyWithValue('transp', 'TRANSPARENT')
  // Completed tasks stay in the calendar but don't ring.
  if (task.isCompleted) return event
  const alarms = task.reminders.length > 0 ? task.reminders : [options.defaultAlarmMinutes]
  // Sorts a copy, since the task's list is read-only. The order of the reminders thus doesn't
  // change the file.
  for (const minutes of [...alarms].sort((a, b) => a - b)) {
    const alarm = new ICAL.Component('valarm')
    alarm.addPropertyWithValue('action', 'DISPLAY')
    alarm.addPropertyWithValue('description', summary)
    // Seconds from the start of the event. For 30 minutes, a timed task gets -1800. An all-day
    // task starts at midnight and gets (540 - 30) * 60 = 30600, which is 8:30 that day. With 1440
    // minutes it gets -54000, 9:00 on the day before.
    alarm.addPropertyWithValue('trigger', ICAL.Duration.fromSeconds((task.dueAt ? -minutes : alarmBase - minutes) * 60))
    event.addSubcomponent(alarm)
  }
  return event
}

/** Removes control characters, which some calendars can't read. */
function stripControls(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are removed
  return text.replace(/[\u0000-\u0009\u000b-\u001f\u007f]/g, ' ')
}
