import { changed, type UpdateMergeBase } from '../changed'
import type { SuccessResponse } from '../records'
import { getJson, getList, route, sendJson, withQuery, workspaceQuery } from '../routeHelpers'

/*
 * A new field of habits also has a column (`server/data/migrations.ts`), a place in `fields`, POST and PUT of
 * `server/routes/habits.ts`, and one in `buildLocalHabit` (`src/tasks/offline/changes.ts`), for work without the server. Words
 * that people write travel with a step, too (`withSteps` in `src/tasks/offline/members.ts`), which the device's copy leaves out
 * (`withoutMergeMetadata` in `src/tasks/model/fields.ts`), and are shown when they are refused (`listRefused`). `HabitRow.tsx` shows
 * habits; no screen changes one yet, and `habitNoteDrafts.ts` has how words that are typed in a row are kept.
 */

export type CheckinStatus = 'success' | 'partial' | 'failure'

export interface Habit {
  id: string
  userId?: string
  workspaceId?: string | null
  title: string
  color?: string
  /** Set: archived. */
  archivedAt: string | null
  /** The check-in of the day that was asked for. */
  todayStatus?: CheckinStatus | null
  todayNote?: string | null
  todayCheckinDate?: string | null
  /** Of shared habits. */
  creatorName?: string
  /** Missing: the user may change it. */
  canManage?: boolean
  createdAt?: string
  updatedAt?: string
}

export interface HabitChange extends Partial<Pick<Habit, 'title' | 'color'>> {
  /** When the title was written (`nextWriteStamp`). */
  titleStep?: string
}

export interface NewCheckin {
  /** The local day, `YYYY-MM-DD`. */
  checkinDate: string
  status: CheckinStatus
  note?: string
  /** When it was chosen (`nextWriteStamp`). */
  step?: string
  /** What was typed of the note, in one go (`server/requests/lastSentMergeBase.ts`). */
  writer?: string
}

export interface HabitCheckin extends Omit<NewCheckin, 'step' | 'writer'> {
  id: string
  habitId: string
  /** In the log of all habits. */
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

/** The user's tasks as a calendar that other programs subscribe to. */
export interface CalendarFeed {
  id: string
  /** The secret end of the subscription link. */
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

/** A copy of the feed in an object storage. */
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
  /** Another one for each storage, account or secret that is stored. */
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
    sendJson<Habit>('PUT', route`/habits/${id}`, changed(changes, base)),
  archiveHabit: (id: string, archived = true) =>
    sendJson<Habit>('PATCH', route`/habits/${id}/archive`, changed({ archived }, 'one value')),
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
  /** Takes the place of the day's last one. */
  checkInHabit: (id: string, checkin: NewCheckin, base: UpdateMergeBase<NewCheckin>) =>
    sendJson<HabitCheckin>('POST', route`/habits/${id}/checkins`, changed(checkin, base)),
  getHabitStats: (includeArchived = false, checkinDate?: string) =>
    getJson<HabitStats>(withQuery('/habits/stats', habitsQuery(includeArchived, checkinDate))),

  taskCalendarFeed: {
    get: () => getJson<{ feed: CalendarFeed | null }>('/task-calendar/feed'),
    create: () => sendJson<{ feed: CalendarFeed }>('POST', '/task-calendar/feed'),
    update: (changes: CalendarFeedChange, base: UpdateMergeBase<CalendarFeedChange>) =>
      sendJson<{ feed: CalendarFeed }>('PATCH', '/task-calendar/feed', changed(changes, base)),
    /** The old subscription link stops working. */
    rotateToken: () => sendJson<{ feed: CalendarFeed }>('POST', '/task-calendar/feed/rotate-token'),
  },

  calendarExportTargets: {
    list: () => getJson<{ targets: CalendarExportTarget[] }>('/task-calendar/export-targets'),
    create: (target: NewCalendarExportTarget) =>
      sendJson<{ target: CalendarExportTarget }>('POST', '/task-calendar/export-targets', target),
    /** Without a secret, the stored one stays. */
    update: (
      id: string,
      { secretAccessKey, ...changes }: CalendarExportChange,
      base: UpdateMergeBase<Omit<CalendarExportChange, 'secretAccessKey'> & Pick<CalendarExportTarget, 'connection'>>,
    ) =>
      sendJson<{ target: CalendarExportTarget }>(
        'PUT',
        route`/task-calendar/export-targets/${id}`,
        changed<object>({ ...changes, ...(secretAccessKey && { secretAccessKey }) }, base),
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
