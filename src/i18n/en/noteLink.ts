/**
 * English texts for searching a note and inserting a link to it.
 */
export const noteLink = {
  searchPlaceholder: 'Search notes...',
  noResults: 'No matching notes found',
  linkCreated: 'Note link inserted',
}
