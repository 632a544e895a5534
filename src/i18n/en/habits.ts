/**
 * English texts for the habit tracker, from the list and its filters to check-ins and statistics.
 * `status` names the state a habit or check-in has, while `actions` names what a button does, so
 * equal words such as "Success" are kept twice and can be changed apart. The action that undoes
 * archiving reads "Restore", though its key is `unarchive`.
 */
export const habits = {
  title: 'Habits',
  sidebarHint:
    'Active habits are shown by default. Archived habits are hidden, while historical stats remain available.',
  summary: 'Independent from tasks, tracked with daily check-ins',
  createPlaceholder: 'Add a new habit',
  add: 'Add',
  empty: 'No habits yet. Create one to get started.',
  notePlaceholder: 'Check-in note',
  stats: {
    totalCheckins: 'Total Check-ins',
    checkinDays: 'Check-in Days',
    currentStreak: 'Current Streak',
  },
  status: {
    success: 'Success',
    partial: 'Partial',
    failure: 'Failure',
    archived: 'Archived',
  },
  actions: {
    success: 'Success',
    partial: 'Partial',
    failure: 'Failure',
    archive: 'Archive',
    unarchive: 'Restore',
    delete: 'Delete',
  },
  filters: {
    active: 'Active',
    archived: 'Archived',
    all: 'All',
  },
  toast: {
    createFailed: 'Failed to create habit',
    checkinUpdated: 'Check-in updated',
    archived: 'Habit archived',
    unarchived: 'Habit restored',
    deleted: 'Habit deleted',
  },
}
