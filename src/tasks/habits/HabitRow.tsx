/*
 * Draws one habit with its status buttons and a note that is sent along with a check-in. Typing
 * makes a draft, which is held in state and mirrored in the draft store, so it outlives the row. A
 * status button sends the draft through `checkIn`; `saveNote` does the same with today's existing
 * status after a blur, on mount, on unmount and before archiving. A successful request drops the
 * draft, a failed one leaves it in the field. `blurTimer` and `sendingNote` are shared by these
 * paths, so that one edit isn't sent twice.
 */
import clsx from 'clsx'
import { Archive, ArchiveRestore, Trash2 } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CheckinStatus, Habit } from '@/api/routes/habits'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { messageOf } from '@/lib/errors'
import { randomUuid } from '@/lib/randomUuid'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { onFirstClick } from '@/ui/onFirstClick'
import { taskOffline } from '../offline/install'
import { checkinStatusClass } from '../planning/stats'
import { type CheckinEntry, type HabitNoteDraft, isOutdated, openHabitNoteDraft } from './habitNoteDrafts'
import '../texts'

interface HabitRowProps {
  habit: Habit
  /** `draft`: the draft of the note, if the user has edited it. */
  onCheckin(habit: Habit, status: CheckinStatus, note: string, draft?: HabitNoteDraft): Promise<void>
  onArchiveToggle(habit: Habit, archived: boolean): Promise<void>
  onDelete(habit: Habit): Promise<void>
}

/**
 * Milliseconds from the blur to saving, which leaves time for the click on a button to come first
 * and clear the timer.
 */
const noteDelay = 300
const statuses = ['success', 'partial', 'failure'] as const

export function HabitRow({ habit, onCheckin, onArchiveToggle, onDelete }: HabitRowProps) {
  const { t } = useTranslation()
  const stored = habit.todayNote ?? ''
  // Opened once per mounted row and bound to that habit's id. A list has to key its rows by habit,
  // or a reused row would write to another habit's draft.
  const [draftStore] = useState(() => openHabitNoteDraft(habit))
  /** null: the field shows the stored note. */
  const [draft, setDraft] = useState(draftStore.draft)
  // An emptied draft ('') still counts as a draft, so a stored note can be cleared.
  const note = draft?.note ?? stored
  /** The note that is being sent, so that it isn't sent twice. */
  const sendingNote = useRef<string | null>(null)
  // Set for archiving and deleting only. A pending check-in leaves the buttons enabled, so another
  // status can be chosen meanwhile.
  const [isBusy, setBusy] = useState(false)

  const reportFailure = (error: unknown) => {
    console.error('Habit action failed:', error)
    toast.error(messageOf(error, t('habits.toast.actionFailed')))
  }

  const runAction = async (action: () => Promise<void>) => {
    setBusy(true)
    // The failure is caught here, so the buttons are enabled again in either case.
    await action().catch(reportFailure)
    setBusy(false)
  }

  const editNote = (next: string) => {
    const { base, writer, tick } = draft ?? { base: stored, writer: randomUuid(), tick: null }
    // Typing back to the base discards the draft, unless a note is on its way. With base 'two' and
    // 'two pages' being sent, going back to 'two' is a real change and has to stay a draft.
    const isUnchanged = next === base && sendingNote.current === null
    // A draft keeps the check-in it was first tied to, even past midnight. One typed before any
    // check-in is tied to today's as soon as it is edited after it.
    const newDraft = isUnchanged ? null : { note: next, base, writer, tick: tick ?? getTodaysCheckin(habit) }
    setDraft(newDraft)
    if (newDraft) draftStore.save(newDraft)
    else draftStore.drop()
  }

  /** Doesn't wait for a pending check-in: requests arrive in order. */
  const checkIn = async (status: CheckinStatus) => {
    clearTimeout(blurTimer.current)
    // An outdated note must not end up in today's check-in, so in that case the stored note is
    // sent instead.
    const currentDraft = sendOutdatedNote() ? null : draft
    const sent = currentDraft?.note ?? stored
    sendingNote.current = sent
    try {
      await onCheckin(habit, status, sent, currentDraft ?? undefined)
    } catch (error) {
      reportFailure(error)
      // Leaves the draft in the field and in the store. The `finally` block still runs.
      return
    } finally {
      // A later check-in may have put its own note here while this one was pending, and that mark
      // has to stay.
      if (sendingNote.current === sent) sendingNote.current = null
    }
    draftStore.drop(sent)
    // The sent note is the merge base of text typed since.
    setDraft((current) => (!current || current.note === sent ? null : { ...current, base: sent, writer: randomUuid() }))
  }

  /** Sends a note of an earlier day's check-in, which isn't used for today's. Returns false if there is none. */
  const sendOutdatedNote = (): boolean => {
    if (!draft || !isOutdated(draft)) return false
    // Only the field lets go of the draft. It stays in the draft store, where the background
    // sending finds it.
    setDraft(null)
    void taskOffline()?.then(({ flush }) => flush())
    return true
  }

  const isArchived = !!habit.archivedAt
  const blurTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Reads the draft and habit of the latest render, although the effect below runs only on mount
  // and unmount.
  const saveNote = useEffectEvent(() => {
    clearTimeout(blurTimer.current)
    // `sendOutdatedNote` comes last because it acts as well as answers: it must not run for a note
    // that is already being sent or a habit the user can't manage.
    if (!draft || draft.note === sendingNote.current || habit.canManage === false || sendOutdatedNote()) return
    // Without a check-in today the draft just stays stored until a status is chosen.
    if (habit.todayStatus && !isArchived) void checkIn(habit.todayStatus)
  })

  // Saves a note that was typed after the check-in, also during an earlier visit.
  useEffect(() => {
    saveNote()
    return () => saveNote()
  }, [])

  return (
    <article className="flex flex-wrap items-center gap-x-3 gap-y-2 py-3">
      <span
        aria-hidden
        style={{ backgroundColor: habit.color || '#10b981' }}
        className="size-2.5 shrink-0 rounded-full"
      />
      <h2 className="flex min-w-0 flex-1 items-center gap-2">
        <span className="truncate font-medium">{habit.title}</span>
        {habit.todayStatus && (
          <span className={clsx('shrink-0 rounded-[4px] px-1.5 text-sm', checkinStatusClass(habit.todayStatus))}>
            {t(`habits.status.${habit.todayStatus}`)}
          </span>
        )}
        {isArchived && <Badge>{t('habits.status.archived')}</Badge>}
        {habit.creatorName && <span className="truncate text-sm text-tertiary">{habit.creatorName}</span>}
      </h2>
      <Input
        value={note}
        placeholder={t('habits.notePlaceholder')}
        aria-label={`${t('habits.notePlaceholder')}: ${habit.title}`}
        disabled={habit.canManage === false || isArchived}
        onChange={({ target: { value } }) => editNote(value)}
        onBlur={() => {
          // If a status button caused the blur, its click sends the note as well.
          blurTimer.current = setTimeout(saveNote, noteDelay)
        }}
        className="w-full md:w-52"
      />
      {habit.canManage !== false && (
        <div className="flex items-center gap-1">
          {!isArchived &&
            statuses.map((status) => (
              <Button
                key={status}
                size="sm"
                variant="outline"
                disabled={isBusy}
                aria-pressed={habit.todayStatus === status}
                onClick={onFirstClick(() => checkIn(status))}
              >
                {t(`habits.actions.${status}`)}
              </Button>
            ))}
          <IconButton
            label={t(isArchived ? 'habits.actions.unarchive' : 'habits.actions.archive')}
            disabled={isBusy}
            onClick={onFirstClick(() => {
              // Has to come before archiving, since `saveNote` sends nothing for an archived
              // habit.
              saveNote()
              void runAction(() => onArchiveToggle(habit, !isArchived))
            })}
          >
            {isArchived ? <ArchiveRestore /> : <Archive />}
          </IconButton>
          <IconButton
            label={t('habits.actions.delete')}
            disabled={isBusy}
            onClick={() => void runAction(() => onDelete(habit))}
          >
            <Trash2 />
          </IconButton>
        </div>
      )}
    </article>
  )
}

/**
 * The check-in that a note typed now belongs to. Null means that there is none yet today, so the
 * note waits for the next one.
 */
function getTodaysCheckin({ todayStatus, todayCheckinDate }: Habit): CheckinEntry | null {
  return todayStatus ? { status: todayStatus, checkinDate: todayCheckinDate ?? dateKeyFromToday() } : null
}
