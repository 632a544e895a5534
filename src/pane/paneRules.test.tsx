/*
 * Checks rules of the pane that are easy to break unnoticed: notebook order, tab handling, copied
 * links, stored sizes, status texts, error recovery, links in HTML notes and file counts. The
 * first tests call plain functions with small made-up records; the last three render components.
 * Storage is not cleared between tests, so each one sets the keys it reads.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Notebook } from '@/api/records'
import type { LibraryFile } from '@/api/routes/files'
import { testNote } from '@/editor/testEditor'
import { t } from '@/i18n'
import { notebookIconOrDefault } from '@/notes/notebookPaths'
import { AppProvider, type NoteTab, type SyncStatus } from '@/shell/store'
import { EditorErrorBoundary } from './EditorErrorBoundary'
import { HtmlNotePreview } from './html/HtmlNotePreview'
import { NoteAttachmentsPanel } from './NoteAttachmentsPanel'
import { buildSortedNotebookTree, getNotebookPathNames } from './notebookTree'
import { readOutlineWidth, writeOutlineWidth } from './outline/outlineWidth'
import { explainStatus } from './SyncStatusButton'
import { readSplitRatio, writeSplitRatio } from './split/splitRatio'
import { findNeighborTab, keepTabsBeside, moveTab, textOfTab } from './tabs/tabList'

afterEach(cleanup)

/**
 * The cast allows records with just the fields these tests need.
 */
const notebook = (id: string, parentId: string | null, sortOrder = 0) =>
  ({ id, name: id.toUpperCase(), parentId, sortOrder }) as Notebook

const tabs = ['a', 'b', 'c'].map((id): NoteTab => ({ id, title: id }))
/**
 * Joins ids into a short string such as "abc" for easy comparison; a null list gives undefined.
 */
const ids = (list: readonly { id: string }[] | null) => list?.map(({ id }) => id).join('')

it('sorts notebooks into a tree, orphans at the root', () => {
  // "a", "b" and "o" have order 1 and "z" has 2, so the roots are "o" and "z". "o" becomes a root
  // because its parent does not exist.
  const list = [notebook('z', null, 2), notebook('a', 'z', 1), notebook('b', 'z', 1), notebook('o', 'gone', 1)]
  const tree = buildSortedNotebookTree(list)
  expect([ids(tree), ids(tree[1]?.children ?? [])]).toEqual(['oz', 'ab'])
  expect(getNotebookPathNames(list, 'b')).toEqual(['Z', 'B'])
  // The two notebooks are each other's parent. The path must stop at the repetition instead of
  // looping forever.
  expect(getNotebookPathNames([notebook('x', 'y'), notebook('y', 'x')], 'x')).toEqual(['Y', 'X'])
  // Icons are trimmed; question marks, a replacement character or nothing at all lead to the
  // default icon.
  expect(['??', ' 🧪 ', 'a\uFFFD', ''].map(notebookIconOrDefault)).toEqual(['📒', '🧪', '📒', '📒'])
})

it('selects, keeps and moves tabs', () => {
  // The first tab continues with the next one, the last with the previous one, and an unknown id
  // has no neighbor.
  expect(['a', 'c', 'x'].map((id) => findNeighborTab(tabs, id)?.id)).toEqual(['b', 'b', undefined])
  expect([ids(keepTabsBeside(tabs, 'b', 'left')), ids(keepTabsBeside(tabs, 'b', 'right'))]).toEqual(['ab', 'bc'])
  expect(ids(moveTab(tabs, 'a', { tabId: 'c', edge: 'before' }))).toBe('bac')
  expect(ids(moveTab(tabs, 'a', { tabId: 'c', edge: 'after' }))).toBe('bca')
  // Dropping a tab on itself gives null rather than an unchanged list.
  expect(moveTab(tabs, 'a', { tabId: 'a', edge: 'after' })).toBeNull()
})

it('copies links that can be parsed again', () => {
  // The title contains characters with a meaning in links, and a line break, which becomes a
  // single space.
  const tab = { id: '1', title: 'a|b]\r\nc', notebookId: 'b' }
  const copy = (kind: Parameters<typeof textOfTab>[0]) => textOfTab(kind, tab, '-', [notebook('b', null)])
  // A plain "|" would separate the target from the label in a wiki link, so it is replaced by its
  // full-width form. The Markdown link keeps it, and both escape "]".
  expect(copy('copyWikiLink')).toBe('[[note:1|a｜b\\] c]]')
  expect(copy('copyMarkdownLink')).toBe('[a|b\\] c](note:1)')
  expect(copy('copyReadablePath')).toBe(`B / ${tab.title}`)
  // Without a title or a known notebook, only the substitute text is left.
  expect(textOfTab('copyReadablePath', { id: '1', title: '', notebookId: 'gone' }, '-', [])).toBe('-')
})

it('limits the width of the outline', () => {
  const stored = (text: string) => {
    localStorage.setItem('sorna-outline-width', text)
    return readOutlineWidth()
  }
  // Reading does not clamp: 150 and 600 lie outside 200 to 480 and give the default, just like
  // text that is no number.
  expect(['150', '600', 'wide', '', '300'].map(stored)).toEqual([224, 224, 224, 224, 300])
  // Writing does clamp, and returns the value it stored.
  expect([writeOutlineWidth(9999), readOutlineWidth(), writeOutlineWidth(0)]).toEqual([480, 480, 200])
})

it('remembers the split ratio for each direction', () => {
  const stored = (text: string) => {
    localStorage.setItem('sorna.editorSplit.ratio.down', text)
    return readSplitRatio('down')
  }
  // Unlike the outline width, a ratio out of range is moved to the nearest limit; only unreadable
  // text gives 0.5.
  expect(['0.95', '0.1', 'abc', ' ', '0.3'].map(stored)).toEqual([0.8, 0.2, 0.5, 0.5, 0.3])
  // Writing "right" must leave the 0.3 stored for "down" untouched.
  expect([writeSplitRatio('right', 0), readSplitRatio('right'), readSplitRatio('down')]).toEqual([0.2, 0.2, 0.3])
})

it('shows how long ago the note was saved', () => {
  const now = Date.parse('2026-01-01T12:00:00Z')
  const ago = (seconds: number, syncStatus: SyncStatus = 'idle') =>
    explainStatus({ syncStatus, lastSyncedAt: new Date(now - seconds * 1000).toISOString() }, now)
  // 61 minutes are rounded down to one hour.
  expect([ago(9), ago(59), ago(61 * 60)]).toEqual([
    t('editor.justSaved'),
    t('editor.savedSecondsAgo', { count: 59 }),
    t('editor.savedHoursAgo', { count: 1 }),
  ])
  // A time that cannot be parsed is shown as it is.
  expect(explainStatus({ syncStatus: 'idle', lastSyncedAt: 'once' })).toBe('once')
})

function TestEditor({ failure }: { failure: string }) {
  if (failure) throw new TypeError(failure)
  return <p>editor</p>
}

it('renders the editor again after an error: on request, and for another note', () => {
  // React logs errors caught by a boundary, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // `pane` reads this variable at each call, so changing it takes effect with the next `rerender`.
  let message = 'x.findLast is not a function'
  const pane = (noteId: string) => (
    <EditorErrorBoundary resetKey={noteId}>
      <TestEditor failure={message} />
    </EditorErrorBoundary>
  )
  const { rerender } = render(pane('a'))
  expect(screen.getByRole('alert').textContent).toContain(t('pane.crash.oldWebView'))
  message = 'Unknown node type'
  // With the same `resetKey`, the boundary keeps showing the first error. Only the button renders
  // the editor again, which then fails with the new message.
  rerender(pane('a'))
  fireEvent.click(screen.getByRole('button'))
  expect(screen.getByRole('alert').textContent).toContain(t('pane.crash.badContent'))
  message = ''
  // A new `resetKey` clears the error without a click.
  rerender(pane('b'))
  expect(screen.getByText('editor')).toBeTruthy()
})

it('follows links within a clipped page, even if they are not encoded', () => {
  const scrolled = vi.fn()
  Element.prototype.scrollIntoView = scrolled
  // "100%" is not valid percent-encoding, so `decodeURIComponent` would throw; the link must still
  // find its target.
  const note = testNote('<p id="100%">a</p><a href="#100%">b</a>', { contentFormat: 'html' })
  const { container } = render(<HtmlNotePreview note={note} />, { wrapper: AppProvider })
  // The page is rendered in a shadow root, which queries on the container do not enter.
  const page = [...container.querySelectorAll('div')].find(({ shadowRoot }) => shadowRoot)?.shadowRoot
  fireEvent.click(page?.querySelector('a') as Element)
  expect(scrolled).toHaveBeenCalledOnce()
})

it('counts all files of a note, also those that are not listed', async () => {
  const file = { id: 'f1', filename: 'a.png', mimeType: 'image/png', size: 1, createdAt: '', url: '/a' } as LibraryFile
  // One file is listed but the total is 201, so the count cannot come from the length of the list.
  vi.spyOn(api.files, 'list').mockResolvedValue({ items: [file], total: 201 })
  render(<NoteAttachmentsPanel noteId="n1" noteTitle="Plan" onClose={() => {}} />, { wrapper: AppProvider })
  await screen.findByText('a.png')
  expect(screen.getByRole('dialog').textContent).toContain(t('files.noteFilesCount', { title: 'Plan', n: 201 }))
})
