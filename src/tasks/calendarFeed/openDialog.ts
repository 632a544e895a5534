import { createObservableValue, useObservableValue } from '@/lib/observableValue'

/** The dialogs stay open after the menu that opened them has closed. */
type CalendarDialog = 'feed' | 'copies' | null

const currentDialog = createObservableValue<CalendarDialog>(null)

export const showCalendarDialog = (dialog: CalendarDialog) => currentDialog.set(dialog)

export const useCalendarDialog = () => useObservableValue(currentDialog)
