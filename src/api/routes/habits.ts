import type { SuccessResponse } from '../records'
import { getJson, getList, route, sendJson, withQuery, workspaceQuery } from '../routeHelpers'
import { type UpdateMergeBase, withBase } from '../updateBody'

/*
 * To add a field to habits, also change `server/data/migrations.ts`, `server/routes/habits.ts` (`fields`, POST, PUT)
 * and `buildLocalHabit` in `src/tasks/offline/changes.ts`. A text that users edit also needs a write stamp
 * (`withWriteStamps`, `withoutMergeMetadata`), and `listRefused` has to return it if the server refuses the change.
 * `habitNoteDrafts.ts` is an example for drafts.
 */

export type CheckinStatus = 'success' | 'partial' | 'failure'

export interface Habit {
  id: string
  userId?: string
  workspaceId?: string | null
  title: string
  color?: string
  /** null unless archived. */
  archivedAt: string | null
  todayStatus?: CheckinStatus | null
  todayNote?: string | null
  todayCheckinDate?: string | null
  /** Only for shared habits. */
  creatorName?: string
  /** Default: true. */
  canManage?: boolean
  createdAt?: string
  updatedAt?: string
}

export interface HabitChange extends Partial<Pick<Habit, 'title' | 'color'>> {
  /** Write stamp of the title (`nextWriteStamp`). */
  titleStep?: string
}

export interface NewCheckin {
  /** The local day, `YYYY-MM-DD`. */
  checkinDate: string
  status: CheckinStatus
  note?: string
  /** Write stamp of the status (`nextWriteStamp`). */
  step?: string
  /** Id of the form in which the note was typed (`server/requests/lastSentMergeBase.ts`). */
  writer?: string
}

export interface HabitCheckin extends Omit<NewCheckin, 'step' | 'writer'> {
  id: string
  habitId: string
  /** Only in the log of all habits. */
  habitTitle?: string
  createdAt?: string
  updatedAt?: string
}

export interface HabitStats {
  totalCheckins: number
  checkinDays: number
  currentStreak: number
  successCount: number
  partialCount: number
  failureCount: number
  habitCount: number
}

export interface DayRange {
  from?: string
  to?: string
}

export interface CalendarFeed {
  id: string
  /** The secret last part of the subscription URL. */
  token: string
  enabled: boolean
  includeCompleted: boolean
  includeDescription: boolean
  defaultAlarmMinutes: number
  lastAccessedAt: string | null
}

export type CalendarFeedChange = Partial<
  Pick<CalendarFeed, 'enabled' | 'includeCompleted' | 'includeDescription' | 'defaultAlarmMinutes'>
>

export interface CalendarExportTarget {
  id: string
  userId: string
  feedId: string
  name: string
  enabled: boolean
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  pathPrefix: string
  publicBaseUrl: string
  usePathStyle: boolean
  lastStatus: string | null
  lastExportAt: string | null
  lastError: string | null
  publicUrl: string | null
  /** Fingerprint of the stored endpoint, account and secret. */
  connection: string
}

export interface NewCalendarExportTarget
  extends Pick<
    CalendarExportTarget,
    'feedId' | 'name' | 'enabled' | 'endpoint' | 'region' | 'bucket' | 'accessKeyId' | 'pathPrefix' | 'publicBaseUrl'
  > {
  secretAccessKey: string
  forcePathStyle: boolean
}

type CalendarExportChange = Partial<Omit<NewCalendarExportTarget, 'feedId'>>

export const habitRoutes = {
  getHabits: (includeArchived = false, checkinDate?: string) =>
    getList<Habit>(withQuery('/habits', habitsQuery(includeArchived, checkinDate))),
  createHabit: (habit: HabitChange & Pick<Habit, 'title'>) =>
    sendJson<Habit>('POST', withQuery('/habits', workspaceQuery()), habit),
  updateHabit: (id: string, changes: HabitChange, base: UpdateMergeBase<HabitChange>) =>
    sendJson<Habit>('PUT', route`/habits/${id}`, withBase(changes, base)),
  archiveHabit: (id: string, archived = true) =>
    sendJson<Habit>('PATCH', route`/habits/${id}/archive`, withBase({ archived }, 'one value')),
  deleteHabit: (id: string) => sendJson<SuccessResponse>('DELETE', route`/habits/${id}`),
  getHabitCheckins: (id: string, { from, to }: DayRange = {}) =>
    getList<HabitCheckin>(withQuery(route`/habits/${id}/checkins`, { from, to })),
  getHabitCheckinLog: ({ from, to, includeArchived }: DayRange & { includeArchived?: boolean } = {}) =>
    getList<HabitCheckin>(
      withQuery('/habits/checkins', {
        ...workspaceQuery(),
        from,
        to,
        includeArchived: includeArchived === false ? '0' : undefined,
      }),
    ),
  /** Replaces an earlier check-in of the same day. */
  checkInHabit: (id: string, checkin: NewCheckin, base: UpdateMergeBase<NewCheckin>) =>
    sendJson<HabitCheckin>('POST', route`/habits/${id}/checkins`, withBase(checkin, base)),
  getHabitStats: (includeArchived = false, checkinDate?: string) =>
    getJson<HabitStats>(withQuery('/habits/stats', habitsQuery(includeArchived, checkinDate))),

  taskCalendarFeed: {
    get: () => getJson<{ feed: CalendarFeed | null }>('/task-calendar/feed'),
    create: () => sendJson<{ feed: CalendarFeed }>('POST', '/task-calendar/feed'),
    update: (changes: CalendarFeedChange, base: UpdateMergeBase<CalendarFeedChange>) =>
      sendJson<{ feed: CalendarFeed }>('PATCH', '/task-calendar/feed', withBase(changes, base)),
    /** Replaces the token. The old subscription URL stops working. */
    rotateToken: () => sendJson<{ feed: CalendarFeed }>('POST', '/task-calendar/feed/rotate-token'),
  },

  calendarExportTargets: {
    list: () => getJson<{ targets: CalendarExportTarget[] }>('/task-calendar/export-targets'),
    create: (target: NewCalendarExportTarget) =>
      sendJson<{ target: CalendarExportTarget }>('POST', '/task-calendar/export-targets', target),
    /** Without `secretAccessKey`, the stored one is kept. */
    update: (
      id: string,
      { secretAccessKey, ...changes }: CalendarExportChange,
      base: UpdateMergeBase<Omit<CalendarExportChange, 'secretAccessKey'> & Pick<CalendarExportTarget, 'connection'>>,
    ) =>
      sendJson<{ target: CalendarExportTarget }>(
        'PUT',
        route`/task-calendar/export-targets/${id}`,
        withBase<object>({ ...changes, ...(secretAccessKey && { secretAccessKey }) }, base),
      ),
    delete: (id: string) => sendJson<SuccessResponse>('DELETE', route`/task-calendar/export-targets/${id}`),
    test: (id: string) =>
      sendJson<{ ok: boolean; error?: string }>('POST', route`/task-calendar/export-targets/${id}/test`),
    exportNow: (id: string) =>
      sendJson<SuccessResponse & { error?: string }>('POST', route`/task-calendar/export-targets/${id}/export-now`),
  },
}

function habitsQuery(includeArchived: boolean, checkinDate?: string) {
  return {
    ...workspaceQuery(),
    includeArchived: includeArchived ? '1' : undefined,
    checkinDate,
  }
}
