import { lazyDialog } from '@/ui/lazyComponent'
import { showCalendarDialog, useCalendarDialog } from './openDialog'

const CalendarFeedDialog = lazyDialog(async () => (await import('./CalendarFeedDialog')).CalendarFeedDialog)
const ExportTargetsDialog = lazyDialog(
  async () => (await import('./CalendarExportTargetsDialog')).CalendarExportTargetsDialog,
)

export function CalendarDialogs() {
  const dialog = useCalendarDialog()
  const close = () => showCalendarDialog(null)
  if (dialog === 'feed') return <CalendarFeedDialog onClose={close} />
  return dialog === 'copies' && <ExportTargetsDialog onClose={close} />
}
