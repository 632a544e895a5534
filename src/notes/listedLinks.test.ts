/*
 * Checks that outdated link texts in list rows are replaced by current titles, from the rows
 * themselves or from a lookup.
 */
import { expect, it } from 'vitest'
import type { NoteListItem } from '@/api/records'
import { withCurrentTitles } from './listedLinks'

it('shows current note titles for links at the beginning of a note', () => {
  const plan = { id: 'plan', title: 'Plan B', contentText: 'Plan' }
  const links = [
    ['Plan', 'plan'],
    ['Plan', 'plan'],
    ['Away', 'away'],
    ['Bulbs', 'bulbs'],
  ]
  // The two equal links use up the first two occurrences of `Plan`, so the last one, which is
  // ordinary text, stays.
  const seeds = { id: 'seeds', title: 'Seeds', contentText: 'Plan, Plan, Away, Bulbs, Plan', links }
  const rows = withCurrentTitles([plan, seeds] as unknown as NoteListItem[], (id) => (id === 'bulbs' ? 'Tulips' : ''))
  expect(rows.map(({ contentText }) => contentText)).toEqual(['Plan', 'Plan B, Plan B, Away, Tulips, Plan'])
  // Compares identity: a row without links is passed through, not copied.
  expect(rows[0]).toBe(plan)
})
