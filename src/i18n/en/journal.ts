/**
 * English messages for creating or opening today's journal, and for an empty list.
 */
export const journal = {
  created: "Today's journal created",
  opened: "Opened today's journal",
  error: "Failed to open today's journal",
  todayJournal: "Today's Journal",
  noJournals: 'No journals yet',
  createToday: "Create today's journal",
}
