import clsx from 'clsx'
import { Archive, ArchiveRestore, Trash2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CheckinStatus, Habit } from '@/api/routes/habits'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { firstClick } from '@/ui/firstClick'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { checkinStatusClass } from '../planning/stats'
import { openTypedNote } from './typedNotes'
import '../texts'

interface HabitRowProps {
  habit: Habit
  onCheckin(habit: Habit, status: CheckinStatus, note: string): Promise<void>
  onArchiveToggle(habit: Habit, archived: boolean): Promise<void>
  onDelete(habit: Habit): Promise<void>
}

const statuses = ['success', 'partial', 'failure'] as const

export function HabitRow({ habit, onCheckin, onArchiveToggle, onDelete }: HabitRowProps) {
  const { t } = useTranslation()
  const stored = habit.todayNote ?? ''
  const [typed] = useState(() => openTypedNote(habit.id))
  const [note, setNote] = useState(typed.text ?? stored)
  const [running, setRunning] = useState<CheckinStatus | 'archive' | 'delete' | null>(null)
  const known = useRef({ id: habit.id, stored })

  // What was typed meanwhile stays.
  useEffect(() => {
    const before = known.current
    if (before.id === habit.id && before.stored === stored) return
    known.current = { id: habit.id, stored }
    setNote((shown) => (before.id !== habit.id || shown === before.stored ? stored : shown))
  }, [habit.id, stored])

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

  const isArchived = !!habit.archivedAt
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
        onChange={({ target: { value } }) => {
          setNote(value)
          if (value === stored) typed.drop()
          else typed.keep(value)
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
                onClick={firstClick(() =>
                  act(status, async () => {
                    await onCheckin(habit, status, note)
                    typed.drop(note)
                  }),
                )}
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
