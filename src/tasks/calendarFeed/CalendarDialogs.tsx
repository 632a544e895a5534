import { dialogOnFirstUse } from '@/ui/onFirstUse'
import { showCalendarDialog, useCalendarDialog } from './openDialog'

const CalendarFeedDialog = dialogOnFirstUse(async () => (await import('./CalendarFeedDialog')).CalendarFeedDialog)
const CalendarCopiesDialog = dialogOnFirstUse(async () => (await import('./CalendarCopiesDialog')).CalendarCopiesDialog)

export function CalendarDialogs() {
  const dialog = useCalendarDialog()
  const close = () => showCalendarDialog(null)
  if (dialog === 'feed') return <CalendarFeedDialog onClose={close} />
  return dialog === 'copies' && <CalendarCopiesDialog onClose={close} />
}
