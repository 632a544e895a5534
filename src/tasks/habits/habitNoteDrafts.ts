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

type StoredNote = HabitNoteDraft & { habitId: string; workspace: string }

/** Unsent notes: for each habit one per day, and one for the next check-in. */
const openStore = (owner?: string) =>
  openUnsentStore<StoredNote>('habit-notes', owner === undefined ? undefined : () => owner)
const keyOf = (habitId: string, tick: CheckinEntry | null) => `${habitId} ${tick?.checkinDate ?? ''}`

/** Whether the note belongs to an earlier day. Such notes are sent in the background and not shown. */
export const isOutdated = ({ tick }: HabitNoteDraft) => !!tick && tick.checkinDate !== dateKeyFromToday()

/** Windows also show drafts of closed ones, and delete them once the user edits the note or checks in. */
export function openHabitNoteDraft({ id: habitId, todayStatus }: Pick<Habit, 'id' | 'todayStatus'>) {
  const store = openStore()
  // A note without a check-in that was typed on an earlier day is shown until today's check-in.
  const isOfToday = ({ content: draft, savedAt: keptAt }: UnsentRecord<StoredNote>) =>
    draft.tick ? !isOutdated(draft) : !todayStatus || toDateKey(new Date(keptAt)) === dateKeyFromToday()
  const isShown = (record: UnsentRecord<StoredNote>) => record.content.habitId === habitId && isOfToday(record)
  const listOwn = () => store.list().filter((record) => record.page === pageId && isShown(record))
  let orphaned = store.listOrphaned().filter(isShown)

  function dropOrphaned(): void {
    for (const record of orphaned) store.delete(record.id, record)
    orphaned = []
  }
  return {
    draft: mergeDrafts([...orphaned, ...listOwn()]) as HabitNoteDraft | null,
    save(note: HabitNoteDraft) {
      const workspace = getCurrentWorkspace() || personalWorkspace
      if (!store.save(keyOf(habitId, note.tick), { ...note, habitId, workspace })) return
      if (note.tick) store.delete(keyOf(habitId, null))
      dropOrphaned()
    },
    /** Deletes drafts equal to `sent`, or all; text typed since is kept. */
    drop(sent?: string) {
      for (const { id, content: draft } of listOwn()) if (sent === undefined || draft.note === sent) store.delete(id)
      dropOrphaned()
    },
  }
}

function mergeDrafts(records: readonly UnsentRecord<StoredNote>[]): StoredNote | null {
  const drafts = records.map(({ content: draft }) => draft)
  const [first] = drafts
  if (!first) return null
  const note = drafts.map(({ note }) => note).reduce((one, other) => mergeOrphanedTexts(one, other, ' '))
  return { ...first, note, tick: drafts.findLast(({ tick }) => tick)?.tick ?? null }
}

/** Passes check-in notes of closed windows and of earlier days to `queueNote`, and deletes their drafts. */
export function takeOrphanedNotes(
  owner: string,
  queueNote: (workspace: string, habitId: string, note: HabitNoteDraft) => void,
): void {
  const store = openStore(owner)
  const ownOutdated = store.list().filter(({ page, content: draft }) => page === pageId && isOutdated(draft))
  const orphaned = [...store.listOrphaned(), ...ownOutdated].filter(({ content: draft }) => draft.tick)
  for (const id of new Set(orphaned.map((record) => record.id))) {
    const records = orphaned.filter((record) => record.id === id)
    const note = mergeDrafts(records)
    if (note) queueNote(note.workspace, note.habitId, note)
    for (const record of records) store.delete(id, record)
  }
}
