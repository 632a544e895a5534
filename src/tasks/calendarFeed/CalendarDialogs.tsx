import { onFirstUse } from '@/ui/onFirstUse'
import { showCalendarDialog, useCalendarDialog } from './openDialog'

const waiting = { Waiting: () => null }
const CalendarFeedDialog = onFirstUse(async () => (await import('./CalendarFeedDialog')).CalendarFeedDialog, waiting)
const CalendarCopiesDialog = onFirstUse(
  async () => (await import('./CalendarCopiesDialog')).CalendarCopiesDialog,
  waiting,
)

export function CalendarDialogs() {
  const dialog = useCalendarDialog()
  const close = () => showCalendarDialog(null)
  if (dialog === 'feed') return <CalendarFeedDialog onClose={close} />
  return dialog === 'copies' && <CalendarCopiesDialog onClose={close} />
}
