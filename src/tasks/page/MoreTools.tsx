/*
 * Provides two toolbar controls: a popover menu with templates, reminders and the calendar panels,
 * and a button that steps through the task views. The menu owns only its open state; what an entry
 * does is up to the callbacks of the parent. `CalendarDialogs` is rendered beside the popover
 * rather than within it, so its place in the tree doesn't depend on the menu being open.
 */
import { Bell, ChevronDown, LayoutTemplate, Wrench } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Popover } from '@/ui/Popover'
import { CalendarDialogs } from '../calendarFeed/CalendarDialogs'
import { type TaskViewKind, viewKinds } from './navigation'
import { planningScreens } from './planningScreens'
import '../texts'

interface MoreToolsProps {
  reminderCount: number
  onTemplates(): void
  onReminders(): void
}

export function MoreTools({ reminderCount, onTemplates, onReminders }: MoreToolsProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const { CalendarFeedPanel, CalendarExportTargetsPanel } = planningScreens
  // Returns the click handler instead of running anything during rendering. The menu is closed
  // along with the action, so it doesn't stay open over the dialog that the parent shows.
  const closeAndRun = (action: () => void) => () => {
    setOpen(false)
    action()
  }
  return (
    <>
      <CalendarDialogs />
      <Popover
        open={isOpen}
        onOpenChange={setOpen}
        align="end"
        label={t('tasks.moreTools')}
        trigger={
          <Button variant="ghost" icon={<Wrench />} className="h-10">
            <span className="max-md:sr-only">{t('tasks.moreTools')}</span>
            {reminderCount > 0 && <Badge>{reminderCount}</Badge>}
            <ChevronDown className="size-3.5 text-faint" />
          </Button>
        }
        className="w-56"
      >
        <button type="button" onClick={closeAndRun(onTemplates)} className="ui-menu-item w-full">
          <LayoutTemplate />
          {t('tasks.templates.button')}
        </button>
        <button type="button" onClick={closeAndRun(onReminders)} className="ui-menu-item w-full">
          <Bell />
          {t('tasks.reminderCenter.open')}
        </button>
        <hr className="ui-separator" />
        <CalendarFeedPanel />
        <CalendarExportTargetsPanel />
      </Popover>
    </>
  )
}

/** On phones, switches between list, board and calendar. Stays visible while the toolbar scrolls. */
export function ViewKindButton({ viewKind, onChange }: { viewKind: TaskViewKind; onChange(kind: TaskViewKind): void }) {
  const { t } = useTranslation()
  // The timeline is left out of the cycle, though it can still be the current view.
  const phoneViewKinds = viewKinds.filter(({ value }) => value !== 'timeline')
  const currentIndex = phoneViewKinds.findIndex(({ value }) => value === viewKind)
  // The remainder leads from the last kind back to the first: with three kinds, index 2 gives 3 %
  // 3 = 0. For the timeline, `findIndex` returns -1, so the next index is 0 too.
  const next = phoneViewKinds[(currentIndex + 1) % phoneViewKinds.length]
  // An empty list would give 0 % 0, which is NaN, and thus no entry.
  if (!next) return null
  // The icon and label are those of the view that a press leads to, not of the current one.
  const Icon = next.icon
  return (
    <span className="-right-3 -mr-3 sticky shrink-0 bg-bg pr-2 pl-1">
      <IconButton label={t(next.labelKey)} size="md" onClick={() => onChange(next.value)}>
        <Icon />
      </IconButton>
    </span>
  )
}
