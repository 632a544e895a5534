import type { CheckinStatus, Habit } from '@/api/routes/habits'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { dateKeyFromToday, toDateKey } from '@/lib/dateKeys'
import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'

/** A check-in: what it says, and of which day. */
export interface CheckinEntry {
  checkinDate: string
  status: CheckinStatus
}

export interface HabitNoteDraft {
  note: string
  /** The note that it was made of, and what tells it from what is typed later (`server/requests/lastSentMergeBase.ts`). */
  base: string
  writer: string
  /** The check-in that it belongs to. null: it waits for the next one. */
  tick: CheckinEntry | null
}

type KeptNote = HabitNoteDraft & { habitId: string; workspace: string }

/** What is typed, until the server has it: of each habit one for each day, and one that waits for a check-in. */
const shelfOf = (owner?: string) =>
  openUnsentStore<KeptNote>('habit-notes', owner === undefined ? undefined : () => owner)
const keyOf = (habitId: string, tick: CheckinEntry | null) => `${habitId} ${tick?.checkinDate ?? ''}`

/** Its day is over: it is sent by itself, and no field shows it. */
export const isBygone = ({ tick }: HabitNoteDraft) => !!tick && tick.checkinDate !== dateKeyFromToday()

/**
 * A habit's note as it stands in a window. What closed windows have left is only shown: the list shows every habit, and
 * whoever wrote may look in another window. It goes once somebody has gone on with it, or ticked.
 */
export function openHabitNoteDraft({ id: habitId, todayStatus }: Pick<Habit, 'id' | 'todayStatus'>) {
  const shelf = shelfOf()
  // One that has waited since another day is for a check-in that is still to come.
  const isOfToday = ({ words, keptAt }: UnsentRecord<KeptNote>) =>
    words.tick ? !isBygone(words) : !todayStatus || toDateKey(new Date(keptAt)) === dateKeyFromToday()
  const isShown = (record: UnsentRecord<KeptNote>) => record.words.habitId === habitId && isOfToday(record)
  const listOwn = () => shelf.list().filter((record) => record.page === pageId && isShown(record))
  let left = shelf.listLeft().filter(isShown)

  function dropLeft(): void {
    for (const record of left) shelf.drop(record.id, record)
    left = []
  }
  return {
    /** null: nothing was typed. */
    typed: joined([...left, ...listOwn()]) as HabitNoteDraft | null,
    keep(note: HabitNoteDraft) {
      const workspace = getCurrentWorkspace() || personalWorkspace
      if (!shelf.keep(keyOf(habitId, note.tick), { ...note, habitId, workspace })) return
      if (note.tick) shelf.drop(keyOf(habitId, null))
      dropLeft()
    },
    /** The server has `sent`, or all. Somebody may have typed on since. */
    drop(sent?: string) {
      for (const { id, words } of listOwn()) if (sent === undefined || words.note === sent) shelf.drop(id)
      dropLeft()
    },
  }
}

function joined(records: readonly UnsentRecord<KeptNote>[]): KeptNote | null {
  const typed = records.map(({ words }) => words)
  const [first] = typed
  if (!first) return null
  const note = typed.map(({ note }) => note).reduce((one, other) => mergeOrphanedTexts(one, other, ' '))
  return { ...first, note, tick: typed.findLast(({ tick }) => tick)?.tick ?? null }
}

/** Notes of check-ins that no window looks after any more: each is a change that waits, once `keep` has it. */
export function takeOrphanedNotes(
  owner: string,
  keep: (workspace: string, habitId: string, note: HabitNoteDraft) => void,
): void {
  const shelf = shelfOf(owner)
  const ownBygone = shelf.list().filter(({ page, words }) => page === pageId && isBygone(words))
  const left = [...shelf.listLeft(), ...ownBygone].filter(({ words }) => words.tick)
  for (const id of new Set(left.map((record) => record.id))) {
    const records = left.filter((record) => record.id === id)
    const note = joined(records)
    if (note) keep(note.workspace, note.habitId, note)
    for (const record of records) shelf.drop(id, record)
  }
}
