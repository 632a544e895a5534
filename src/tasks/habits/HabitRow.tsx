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
import { firstClick } from '@/ui/firstClick'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { taskOffline } from '../offline/install'
import { checkinStatusClass } from '../planning/stats'
import { type CheckinEntry, type HabitNoteDraft, isBygone, openHabitNoteDraft } from './habitNoteDrafts'
import '../texts'

interface HabitRowProps {
  habit: Habit
  /** `typed`: the draft of the note, if the user has edited it. */
  onCheckin(habit: Habit, status: CheckinStatus, note: string, typed?: HabitNoteDraft): Promise<void>
  onArchiveToggle(habit: Habit, archived: boolean): Promise<void>
  onDelete(habit: Habit): Promise<void>
}

const noteDelay = 300
const statuses = ['success', 'partial', 'failure'] as const

export function HabitRow({ habit, onCheckin, onArchiveToggle, onDelete }: HabitRowProps) {
  const { t } = useTranslation()
  const stored = habit.todayNote ?? ''
  const [kept] = useState(() => openHabitNoteDraft(habit))
  /** null: the field shows the stored note. */
  const [typed, setTyped] = useState(kept.typed)
  const note = typed?.note ?? stored
  /** The note that is being sent, so that it isn't sent twice. */
  const underWay = useRef<string | null>(null)
  const [running, setRunning] = useState<CheckinStatus | 'archive' | 'delete' | null>(null)

  const act = async (name: NonNullable<typeof running>, action: () => Promise<void>) => {
    if (running || habit.canManage === false) return
    setRunning(name)
    try {
      await action()
    } catch (error) {
      console.error('Habit action failed:', error)
      toast.error(messageOf(error, t('habits.toast.actionFailed')))
    }
    setRunning(null)
  }

  const type = (next: string) => {
    const { base, writer, tick } = typed ?? { base: stored, writer: randomUuid(), tick: null }
    const isAsBefore = next === base && underWay.current === null
    const now = isAsBefore ? null : { note: next, base, writer, tick: tick ?? tickOf(habit) }
    setTyped(now)
    if (now) kept.keep(now)
    else kept.drop()
  }

  const checkIn = async (status: CheckinStatus) => {
    clearTimeout(leaving.current)
    // A note typed for yesterday's check-in isn't used for today's.
    const own = leaveBygone() ? null : typed
    const sent = own?.note ?? stored
    underWay.current = sent
    try {
      await onCheckin(habit, status, sent, own ?? undefined)
    } finally {
      if (underWay.current === sent) underWay.current = null
    }
    kept.drop(sent)
    // The sent note is the merge base of text typed since.
    setTyped((now) => (!now || now.note === sent ? null : { ...now, base: sent, writer: randomUuid() }))
  }

  const leaveBygone = (): boolean => {
    if (!typed || !isBygone(typed)) return false
    setTyped(null)
    void taskOffline()?.then(({ flush }) => flush())
    return true
  }

  const isArchived = !!habit.archivedAt
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined)
  // No need to wait for a pending check-in: requests arrive in order.
  const saveNote = useEffectEvent(async () => {
    clearTimeout(leaving.current)
    if (!typed || typed.note === underWay.current || habit.canManage === false || leaveBygone()) return
    if (!habit.todayStatus || isArchived) return
    try {
      await checkIn(habit.todayStatus)
    } catch (error) {
      console.error('Habit note failed:', error)
      toast.error(messageOf(error, t('habits.toast.actionFailed')))
    }
  })

  // Saves a note that was typed after the check-in, also during an earlier visit.
  useEffect(() => {
    void saveNote()
    return () => void saveNote()
  }, [])

  const isBusy = running !== null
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
        onChange={({ target: { value } }) => type(value)}
        onBlur={() => {
          // If a status button caused the blur, its click sends the note as well.
          leaving.current = setTimeout(saveNote, noteDelay)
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
                busy={running === status}
                aria-pressed={habit.todayStatus === status}
                onClick={firstClick(() => act(status, () => checkIn(status)))}
              >
                {t(`habits.actions.${status}`)}
              </Button>
            ))}
          <IconButton
            label={t(isArchived ? 'habits.actions.unarchive' : 'habits.actions.archive')}
            disabled={isBusy}
            onClick={firstClick(() => act('archive', () => onArchiveToggle(habit, !isArchived)))}
          >
            {isArchived ? <ArchiveRestore /> : <Archive />}
          </IconButton>
          <IconButton
            label={t('habits.actions.delete')}
            disabled={isBusy}
            onClick={() => void act('delete', () => onDelete(habit))}
          >
            <Trash2 />
          </IconButton>
        </div>
      )}
    </article>
  )
}

function tickOf({ todayStatus, todayCheckinDate }: Habit): CheckinEntry | null {
  return todayStatus ? { status: todayStatus, checkinDate: todayCheckinDate ?? dateKeyFromToday() } : null
}
