import type { CheckinStatus, Habit } from '@/api/routes/habits'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { dateKeyFromToday, toDateKey } from '@/lib/dateKeys'
import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'

export interface CheckinEntry {
  checkinDate: string
  status: CheckinStatus
}

export interface HabitNoteDraft {
  note: string
  /** The merge base, and an id of this edit (see `server/requests/lastSentMergeBase.ts`). */
  base: string
  writer: string
  /** The check-in that the note belongs to; null: the next one. */
  tick: CheckinEntry | null
}

type KeptNote = HabitNoteDraft & { habitId: string; workspace: string }

/** Unsent notes: for each habit one per day, and one for the next check-in. */
const shelfOf = (owner?: string) =>
  openUnsentStore<KeptNote>('habit-notes', owner === undefined ? undefined : () => owner)
const keyOf = (habitId: string, tick: CheckinEntry | null) => `${habitId} ${tick?.checkinDate ?? ''}`

/** Whether the note belongs to an earlier day. Such notes are sent in the background and not shown. */
export const isBygone = ({ tick }: HabitNoteDraft) => !!tick && tick.checkinDate !== dateKeyFromToday()

/**
 * The draft of a habit's note in this window. Orphaned drafts of closed windows are shown in every window, and deleted
 * once the user edits the note or checks in.
 */
export function openHabitNoteDraft({ id: habitId, todayStatus }: Pick<Habit, 'id' | 'todayStatus'>) {
  const store = shelfOf()
  // A note without a check-in that was typed on an earlier day is shown until today's check-in.
  const isOfToday = ({ content: draft, savedAt: keptAt }: UnsentRecord<KeptNote>) =>
    draft.tick ? !isBygone(draft) : !todayStatus || toDateKey(new Date(keptAt)) === dateKeyFromToday()
  const isShown = (record: UnsentRecord<KeptNote>) => record.content.habitId === habitId && isOfToday(record)
  const listOwn = () => store.list().filter((record) => record.page === pageId && isShown(record))
  let left = store.listOrphaned().filter(isShown)

  function dropLeft(): void {
    for (const record of left) store.delete(record.id, record)
    left = []
  }
  return {
    /** null: there is no draft. */
    typed: joined([...left, ...listOwn()]) as HabitNoteDraft | null,
    keep(note: HabitNoteDraft) {
      const workspace = getCurrentWorkspace() || personalWorkspace
      if (!store.save(keyOf(habitId, note.tick), { ...note, habitId, workspace })) return
      if (note.tick) store.delete(keyOf(habitId, null))
      dropLeft()
    },
    /** Deletes drafts equal to `sent`, or all; text typed since is kept. */
    drop(sent?: string) {
      for (const { id, content: draft } of listOwn()) if (sent === undefined || draft.note === sent) store.delete(id)
      dropLeft()
    },
  }
}

function joined(records: readonly UnsentRecord<KeptNote>[]): KeptNote | null {
  const typed = records.map(({ content: draft }) => draft)
  const [first] = typed
  if (!first) return null
  const note = typed.map(({ note }) => note).reduce((one, other) => mergeOrphanedTexts(one, other, ' '))
  return { ...first, note, tick: typed.findLast(({ tick }) => tick)?.tick ?? null }
}

/** Passes the orphaned notes of check-ins to `keep`, which queues them as changes. */
export function takeOrphanedNotes(
  owner: string,
  keep: (workspace: string, habitId: string, note: HabitNoteDraft) => void,
): void {
  const store = shelfOf(owner)
  const ownBygone = store.list().filter(({ page, content: draft }) => page === pageId && isBygone(draft))
  const left = [...store.listOrphaned(), ...ownBygone].filter(({ content: draft }) => draft.tick)
  for (const id of new Set(left.map((record) => record.id))) {
    const records = left.filter((record) => record.id === id)
    const note = joined(records)
    if (note) keep(note.workspace, note.habitId, note)
    for (const record of records) store.delete(id, record)
  }
}
