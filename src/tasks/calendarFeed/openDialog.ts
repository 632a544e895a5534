import { createObservableValue, useObservableValue } from '@/lib/observableValue'

/** The dialogs outlive the menu whose entries open them. */
type CalendarDialog = 'feed' | 'copies' | null

const shown = createObservableValue<CalendarDialog>(null)

export const showCalendarDialog = (dialog: CalendarDialog) => shown.set(dialog)

export const useCalendarDialog = () => useObservableValue(shown)
