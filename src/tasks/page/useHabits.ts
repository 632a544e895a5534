/*
 * Holds the habit list and its statistics, and offers the actions that change them. Loading,
 * changes by others and a new day all go through `reload`, while actions edit the list directly
 * and then refresh the statistics. List requests share one tracker: an action registers itself
 * there too, so a list requested before it can't overwrite its result. Check-ins also have a
 * tracker per habit, because several for the same habit may overlap.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { CheckinStatus, Habit, HabitStats } from '@/api/routes/habits'
import { t } from '@/i18n'
import { useToday } from '@/lib/clock'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import type { HabitNoteDraft } from '../habits/habitNoteDrafts'
import { upsertById } from '../model/lists'
import { taskOffline } from '../offline/install'
import '../texts'

export type Habits = ReturnType<typeof useHabits>

/** All habits, including archived ones, with today's check-in. */
export function useHabits() {
  const [habits, setHabits] = useState<readonly Habit[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const [stats, setStats] = useState<HabitStats | null>(null)
  // React calls the initializer once, so all renders share this tracker.
  const [beginRequest] = useState(trackLatestRequest)
  const today = useToday()

  const reloadStats = useCallback(async () => {
    // A failure is not reported and leaves the previous statistics in place. It doesn't affect the
    // result of `reload` either.
    const loaded = await api.getHabitStats(true, dateKeyFromToday()).catch(() => null)
    if (loaded) setStats(loaded)
  }, [])

  /** Resolves to false if the habits may be outdated. */
  const reload = useCallback(async (): Promise<boolean> => {
    // Must run before the request is sent, so that any later reload or action makes this response
    // outdated.
    const isLatest = beginRequest()
    let isLoaded = false
    try {
      const loaded = await api.getHabits(true, dateKeyFromToday())
      if (isLatest()) setHabits(loaded)
      setState('ready')
      isLoaded = true
    } catch (error) {
      console.error('Failed to load habits:', error)
      // After a first success, a failed reload keeps the list on screen; 'failed' is only shown if
      // nothing was ever loaded.
      setState((before) => (before === 'ready' ? before : 'failed'))
    }
    await reloadStats()
    return isLoaded
  }, [reloadStats, beginRequest])

  // Reloads at midnight, because today's check-ins are reset.
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads every day
  useEffect(() => void reload(), [reload, today])
  useEffect(() => followList('habits', reload), [reload])

  const actions = useMemo(() => {
    // One tracker per habit, so a check-in of one habit doesn't make that of another outdated. The
    // memo's dependencies are stable, so the map survives renders.
    const checkinRequests = new Map<string, ReturnType<typeof trackLatestRequest>>()
    /** Registers a check-in. The returned function tells whether it is still the habit's latest. */
    const beginCheckin = (habitId: string) => {
      const begin = checkinRequests.get(habitId) ?? trackLatestRequest()
      checkinRequests.set(habitId, begin)
      return begin()
    }
    /** Applies a change, and ignores responses to requests that were sent before it. */
    const applyChange = (change: (habits: readonly Habit[]) => Habit[]) => {
      // Must come with each change: a list requested earlier may lack the change and would undo it
      // on arrival.
      beginRequest()
      setHabits(change)
      void reloadStats()
    }
    return {
      // Errors end here with a toast and false, whereas the other actions pass them on to the
      // caller.
      create: async (title: string): Promise<boolean> => {
        try {
          const habit = await api.createHabit({ title })
          // Fetched before the change is applied, because a state updater can't wait for a
          // promise.
          const toServerId = (await taskOffline())?.createIdResolver()
          applyChange((before) => {
            // A list loaded during the creation shows it under its local id, perhaps checked in since.
            const listed = before.map((one) => ({ ...one, id: toServerId?.(one.id) ?? one.id }))
            // The listed fields are spread last, so a check-in made during the creation wins over
            // the new habit's empty one. If the habit isn't listed, the response is used as it is.
            return upsertById(listed, { ...habit, ...listed.find(({ id }) => id === habit.id) })
          })
          return true
        } catch (error) {
          console.error('Failed to create habit:', error)
          toast.error(refusalText(error, t('habits.toast.createFailed')))
          return false
        }
      },
      checkIn: async (habit: Habit, status: CheckinStatus, note: string, draft?: HabitNoteDraft) => {
        const checkinDate = dateKeyFromToday()
        const showCheckin = (fields: Partial<Habit>) =>
          setHabits((before) => before.map((one) => (one.id === habit.id ? { ...one, ...fields } : one)))
        // Read from the habit as it was passed in, before the new values are shown. They serve as
        // the base for the server and as the values to return to on failure.
        const { todayStatus, todayNote, todayCheckinDate } = habit
        // A habit without a check-in or note gives { note: '' }, with no status key. With a draft,
        // the note from which the draft started takes precedence over the current one.
        const base = { ...(todayStatus && { status: todayStatus }), note: draft?.base ?? todayNote ?? '' }
        // Discards lists already on their way, which would replace the check-in shown below with
        // the old one.
        beginRequest()
        const isLatest = beginCheckin(habit.id)
        // Shows the check-in before the server responds.
        showCheckin({ todayStatus: status, todayNote: note, todayCheckinDate: checkinDate })
        try {
          const writer = draft && { writer: draft.writer }
          const checkin = await api.checkInHabit(habit.id, { status, note, checkinDate, ...writer }, base)
          // If a newer check-in has begun, its values stay on screen and this response changes no
          // habit. The statistics are still reloaded.
          applyChange((before) =>
            before.map((one) =>
              one.id === habit.id && isLatest()
                ? {
                    ...one,
                    todayStatus: checkin.status,
                    todayNote: checkin.note,
                    todayCheckinDate: checkin.checkinDate,
                  }
                : one,
            ),
          )
        } catch (error) {
          // The saved values are only right if nothing followed. If a second check-in began before
          // the first one failed, restoring them would hide the second, so the server is asked
          // instead.
          if (isLatest()) showCheckin({ todayStatus, todayNote, todayCheckinDate })
          else void reload()
          // Lets the caller react to the failure, and skips the success message.
          throw error
        }
        toast.success(t('habits.toast.checkinUpdated'))
      },
      archive: async (habit: Habit, archived: boolean) => {
        const withFields = (fields: Partial<Habit>) => (before: readonly Habit[]) =>
          before.map((one) => (one.id === habit.id ? { ...one, ...fields } : one))
        beginRequest()
        // The local time is provisional; the fields of the server's response replace it.
        setHabits(withFields({ archivedAt: archived ? new Date().toISOString() : null }))
        try {
          applyChange(withFields(await api.archiveHabit(habit.id, archived)))
        } catch (error) {
          // Restores only this field, so other changes made to the habit in the meantime are kept.
          setHabits(withFields({ archivedAt: habit.archivedAt }))
          throw error
        }
        toast.success(t(archived ? 'habits.toast.archived' : 'habits.toast.unarchived'))
      },
      /** Asks for confirmation, because the habit's history is deleted as well. */
      remove: async (habit: Habit) => {
        const isAgreed = await showConfirmDialog({
          title: t('habits.actions.delete'),
          description: t('habits.confirmDelete'),
          confirmText: t('common.delete'),
          danger: true,
        })
        if (!isAgreed) return
        // The habit stays listed until the server has deleted it. If that fails, the error reaches
        // the caller and the list needs no repair.
        await api.deleteHabit(habit.id)
        applyChange((before) => before.filter(({ id }) => id !== habit.id))
        toast.success(t('habits.toast.deleted'))
      },
    }
  }, [reload, reloadStats, beginRequest])

  return { habits, state, stats, reload, ...actions }
}
