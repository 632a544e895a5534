import { createValue, useValue } from '@/lib/value'

/** The dialogs outlive the menu whose entries open them. */
type CalendarDialog = 'feed' | 'copies' | null

const shown = createValue<CalendarDialog>(null)

export const showCalendarDialog = (dialog: CalendarDialog) => shown.set(dialog)

export const useCalendarDialog = () => useValue(shown)
