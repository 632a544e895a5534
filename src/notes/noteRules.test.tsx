/*
 * Checks the rules behind the note list: ordering, selection, scrolling, dates, search hits and
 * the notebook tree. Small made-up records go into the functions, and the resulting ids are often
 * joined, so that an expected order reads like "BACD". The records hold just the fields that a
 * test needs and are cast to the full type, so a function that starts to read another field gets
 * `undefined` here.
 */
import type { TFunction } from 'i18next'
import { renderToStaticMarkup } from 'react-dom/server'
import { describe, expect, it, vi } from 'vitest'
import { findLockedNotebookIds } from '@/api/folderUnlock'
import type { Notebook, NoteListItem, SearchHit } from '@/api/records'
import { getCalendarDays } from './calendarDays'
import { highlightSearchTerms } from './highlight'
import { countNotesByDay, searchHitToListItem } from './listQuery'
import { findDefaultNotebook } from './lockedNotebooks'
import { buildNotebookTree, labelNotebooks } from './notebookPaths'
import { chooseNoteSort, loadNoteListSort, type NoteListSort, orderNoteListRows } from './noteSort'
import { formatRelativeTime } from './RelativeTime'
import { planManualReorder } from './reorder'
import { arrangeHits } from './searchResults'
import { selectByClick } from './useNoteSelection'
import { getRenderedRange, getVisibleRows } from './VirtualNoteList'

const row = (id: string, more: Partial<NoteListItem> = {}) => ({ id, notebookId: 'b', ...more }) as NoteListItem
/**
 * The positions are 0, 2, 4 and 6, so a test can tell reused positions from ones that were counted
 * anew.
 */
const rows = ['A', 'B', 'C', 'D'].map((id, sortOrder) => row(id, { sortOrder: sortOrder * 2 }))
const ids = (list: readonly { id: string }[] = []) => list.map(({ id }) => id).join('')

describe('manual order', () => {
  // The last four moves change nothing: the note is already there, is dropped on itself, or the
  // target doesn't exist. They have to give no plan at all, so that nothing is saved.
  it.each([
    ['A', 'before', 'C', 'BACD'],
    ['D', 'before', 'B', 'ADBC'],
    ['A', 'after', 'D', 'BCDA'],
    ['A', 'before', 'B', undefined],
    ['C', 'after', 'B', undefined],
    ['A', 'before', 'A', undefined],
    ['A', 'before', 'gone', undefined],
  ])('%s %s %s gives %s', (dragged, side, target, expected) => {
    const plan = planManualReorder(rows, dragged, { noteId: target, isAfter: side === 'after' })
    expect(plan && ids(plan.notes)).toBe(expected ?? null)
    // The same four positions are handed out again in the new order.
    if (plan) expect(plan.items.map(({ sortOrder }) => sortOrder)).toEqual([0, 2, 4, 6])
  })

  it.each([
    ['locked notes stay', { isLocked: 1 }],
    ['pinned notes stay among themselves', { isPinned: 1 }],
    ['notes stay in their notebook', { notebookId: 'other' }],
  ] as const)('%s', (_, more) => {
    // E differs from the other rows in one property per case. Without it, moving A behind the last
    // row would be a valid move.
    expect(planManualReorder([...rows, row('E', more)], 'A', { noteId: 'E', isAfter: true })).toBeNull()
  })

  it('keeps the position of a notebook among others', () => {
    // X and Y belong to another notebook and enclose A, B and C. After the move, B, C and A must
    // still have positions between -9 and -2, or the notebook would jump in a list that shows
    // both.
    const others = [row('X', { sortOrder: -9, notebookId: 'x' }), row('Y', { sortOrder: -2, notebookId: 'x' })]
    const all = [row('A', { sortOrder: -8 }), row('B', { sortOrder: -7 }), row('C', { sortOrder: -6 }), ...others]
    const plan = planManualReorder(all, 'A', { noteId: 'C', isAfter: true })
    expect(ids(plan?.notes.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0)))).toBe('XBCAY')
  })

  it('reuses the positions of the shown notes when only some notes of a notebook are shown', () => {
    // A and B share position 3. The new order needs rising positions, so the second 3 becomes 4,
    // while 9 can stay.
    const some = [row('A', { sortOrder: 3 }), row('B', { sortOrder: 3 }), row('C', { sortOrder: 9 })]
    expect(planManualReorder(some, 'C', { noteId: 'A', isAfter: false })?.items).toEqual([
      { id: 'C', sortOrder: 3 },
      { id: 'A', sortOrder: 4 },
      { id: 'B', sortOrder: 9 },
    ])
  })
})

describe('order of the rows', () => {
  // Note 3 is pinned and leads in each case. Note 4 has no position, so it precedes 2 and 1 in
  // manual order. Titles are compared without case and accents, so 2 and 4 tie, and their ids
  // decide in both directions: "3241" ascending, "3124" descending. The search view keeps the
  // given order apart from the pinned note.
  const notes = [
    row('1', { title: 'beta', updatedAt: '2026-01-02', sortOrder: 2 }),
    row('2', { title: 'Alpha', updatedAt: '2026-01-03', sortOrder: 1 }),
    row('3', { title: 'alpha', updatedAt: '2026-01-01', sortOrder: 0, isPinned: 1 }),
    row('4', { title: 'álpha', updatedAt: '2026-01-03' }),
  ]
  it.each([
    ['manual', 'asc', 'all', '3421'],
    ['title', 'asc', 'all', '3241'],
    ['title', 'desc', 'all', '3124'],
    ['updatedAt', 'desc', 'all', '3241'],
    ['title', 'asc', 'search', '3124'],
  ] as const)('%s %s in %s', (by, dir, view, expected) => {
    expect(ids(orderNoteListRows(notes, { by, dir }, view))).toBe(expected)
  })

  it('reverses the direction when chosen again, and ignores invalid stored values', () => {
    const chosen = (by: NoteListSort['by'], dir: NoteListSort['dir'], next: NoteListSort['by']) =>
      chooseNoteSort({ by, dir }, next)
    expect(chosen('updatedAt', 'desc', 'title')).toEqual({ by: 'title', dir: 'asc' })
    expect(chosen('title', 'asc', 'title')).toEqual({ by: 'title', dir: 'desc' })
    // Manual order has no direction to reverse, so choosing it again gives the fixed "desc".
    expect(chosen('manual', 'asc', 'manual')).toEqual({ by: 'manual', dir: 'desc' })
    // Text that can't be parsed gives the default. Otherwise the two fields are checked
    // separately, so a valid "title" survives an invalid direction.
    for (const [stored, expected] of [
      ['{', 'manual desc'],
      ['{"by":"size","dir":"up"}', 'manual desc'],
      ['{"by":"title","dir":"up"}', 'title desc'],
    ] as const) {
      localStorage.setItem('sorna.noteList.sort', stored)
      expect(Object.values(loadNoteListSort()).join(' ')).toBe(expected)
    }
  })
})

it('selects with Ctrl and Shift, and opens notes with plain clicks', () => {
  const key = (held: object) => ({ ctrlKey: false, metaKey: false, shiftKey: false, ...held })
  // Ctrl or Cmd adds D. Shift then adds the range from the anchor C to A and keeps D, which gives
  // all four rows.
  const chosen = selectByClick(rows, { ids: new Set(), anchor: null }, 'D', key({ metaKey: true }))
  const range = selectByClick(rows, { ids: chosen?.ids ?? new Set(), anchor: 'C' }, 'A', key({ shiftKey: true }))
  expect([...(range?.ids ?? [])].sort().join('')).toBe('ABCD')
  // Without an anchor in the list there is no range to select, so the result is null.
  expect(selectByClick(rows, { ids: new Set(), anchor: null }, 'B', key({ shiftKey: true }))).toBeNull()
  expect(selectByClick(rows, { ids: new Set(), anchor: 'gone' }, 'B', key({ shiftKey: true }))).toBeNull()
})

// At 9000 px, rows 100 to 106 are visible. The expected range has eight more on either side, from
// 92 up to but not including 115. It is cut off at the start and at the number of rows.
it.each([
  [0, 90, 600, 150, [0, 15]],
  [9000, 90, 600, 150, [92, 115]],
  // The list has become shorter than the scroll position.
  [9000, 90, 600, 101, [92, 101]],
])('at %i px, rows of %i px', (top, rowHeight, height, count, [first, end]) => {
  expect(getRenderedRange(getVisibleRows(top, height, rowHeight), count)).toEqual({ first, end })
})

it('formats relative times with and without a time zone', () => {
  const now = Date.parse('2026-05-08T12:00:00Z')
  // Prints the key and the count, so that the test doesn't depend on a language.
  const translate = ((key: string, options?: { count: number }) => `${key} ${options?.count ?? ''}`) as TFunction
  const shown = (time: string) => formatRelativeTime(time, translate, now).replace('common.', '').trim()
  // Times without a zone count as UTC. Units are rounded down: 90 seconds are one minute, and 23
  // hours and 59 minutes are 23 hours. A time slightly in the future is "just now", and from
  // exactly seven days on the date is shown.
  expect(shown('2026-05-08 11:58:30')).toBe('minutesAgo 1')
  expect(shown('2026-05-08T13:58:30+02:00')).toBe('minutesAgo 1')
  expect(shown('2026-05-08 12:00:30')).toBe('justNow')
  expect(shown('2026-05-07 12:01:00')).toBe('hoursAgo 23')
  expect(shown('2026-05-01 12:00:01')).toBe('daysAgo 6')
  expect(shown('2026-05-01 12:00:00')).toContain('2026')
})

it('fills a month to whole weeks, also across the end of a year', () => {
  // Months count from 0 and weeks start on Sunday. February 2026 starts on a Sunday and has 28
  // days, so it needs no days of other months.
  expect(getCalendarDays({ year: 2026, month: 1 })).toHaveLength(28)
  const december = getCalendarDays({ year: 2026, month: 11 })
  expect([december[0]?.key, december.at(-1)?.key]).toEqual(['2026-11-29', '2027-01-02'])
})

it('counts a note on the local day of its last change', () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  // 22:30 UTC is 6:30 on the next day in Shanghai, so the note counts for the 24th.
  const counts = countNotesByDay([row('A', { updatedAt: '2026-12-23 22:30:00' })])
  // Restored before the check, so that a failing one doesn't leave the time zone to later tests.
  vi.unstubAllEnvs()
  expect([...counts]).toEqual([['2026-12-24', 1]])
})

describe('search', () => {
  it('marks words ignoring case, and Chinese words without spaces around them', () => {
    // Rendering to markup also shows that tags in the text stay escaped and the marks are the only
    // elements.
    const html = (text: string, query: string) => renderToStaticMarkup(highlightSearchTerms(text, query))
    const mark = (text: string) => `<mark class="search-result-highlight">${text}</mark>`
    expect(html('周会议程 Markdown', '会议mark')).toBe(`周${mark('会议')}程 ${mark('Mark')}down`)
    expect(html('a.b <i>', 'a.b')).toBe(`${mark('a.b')} &lt;i&gt;`)
  })

  it('reads snippets as HTML and plain text as text', () => {
    const hit = { id: 'n', title: '', snippet: 'a <b> & c', updatedAt: '' } as SearchHit
    expect(searchHitToListItem(hit).contentText).toBe('a <b> & c')
    // Here entities are decoded and the marks dropped, which leads to the same text as the plain
    // snippet.
    const marked = { ...hit, snippetHtml: 'a &lt;b&gt; <mark>&amp;</mark> c' }
    expect(searchHitToListItem(marked).contentText).toBe('a <b> & c')
  })

  it('filters and sorts hits, respecting time zones', () => {
    const hit = (id: string, matchedField: SearchHit['matchedField'], updatedAt: string) =>
      ({ id, matchedField, updatedAt }) as SearchHit
    // Hit 1 is from 15:00 UTC, an hour after hit 3, whose time has no zone and counts as UTC.
    const hits = [
      hit('1', 'title', '2026-05-01T23:00:00+08:00'),
      hit('2', 'title+content', '2026-05-02 08:00:00'),
      hit('3', 'content', '2026-05-01 14:00:00'),
    ]
    // A hit in both title and content passes the title filter too.
    expect(ids(arrangeHits(hits, 'title', 'relevance'))).toBe('12')
    expect(ids(arrangeHits(hits, 'all', 'recent'))).toBe('213')
  })
})

it('hides notebooks below a locked one, and labels notebooks with their path', () => {
  const notebook = (id: string, parentId: string | null, isPasswordProtected: 0 | 1 = 0) =>
    ({ id, name: id.toUpperCase(), parentId, isPasswordProtected }) as Notebook
  const list = [notebook('a', null, 1), notebook('b', 'a'), notebook('c', 'b'), notebook('d', 'gone')]
  expect([...findLockedNotebookIds(list, new Set())].join('')).toBe('abc')
  // Unlocking the top notebook is enough to show those below it.
  expect(findLockedNotebookIds(list, new Set(['notebook:a'])).size).toBe(0)
  expect(labelNotebooks(list).get('c')).toBe('A / B / C')
  // These two are each other's parent. The path ends before a notebook would repeat, so the search
  // for the top level terminates.
  expect(labelNotebooks([notebook('a', 'b'), notebook('b', 'a')]).get('a')).toBe('B / A')
  // The parent of d isn't in the list, so d moves to the top level instead of vanishing.
  expect(ids(buildNotebookTree(list))).toBe('ad')
})

it('uses the first top-level notebook as the default', () => {
  const notebook = (id: string, parentId: string | null, permission?: Notebook['permission']) =>
    ({ id, parentId, permission }) as Notebook
  const list = [notebook('b', 'a'), notebook('read', null, 'read'), notebook('a', null), notebook('c', null)]
  const place = (notebooks: Notebook[], selectedNotebookId: string | null = null) =>
    findDefaultNotebook({ notebooks, sharedNotebooks: [], selectedNotebookId })?.id
  // The first entry, b, is nested and "read" can't be written to, so a is the default. A selected
  // notebook wins if it is writable, even a nested one.
  expect([place(list), place(list, 'b'), place(list, 'read')]).toEqual(['a', 'b', 'a'])
  // The user may only write in a nested notebook.
  expect(place([notebook('c', 'b'), notebook('b', 'read')])).toBe('b')
})
