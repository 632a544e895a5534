/**
 * English labels for the release notes, including the empty and failed states.
 */
export const whatsNew = {
  title: "What's New",
  currentVersion: 'Current version',
  newBadge: 'NEW',
  empty: 'No release notes yet',
  loadFailed: 'Failed to load release notes',
  viewAll: 'View full history',
  gotIt: 'Got it',
}
