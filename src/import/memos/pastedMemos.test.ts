/*
 * Tests the parser for pasted notes, and the console script by evaluating it against small pages.
 * The setup between the tests replaces what the script needs from a browser: timers run without
 * their delay, elements count as visible, and the clipboard writes into `copied`. Each script test
 * builds its page, awaits the script and then compares the JSON in `copied`.
 */
import { expect, test, vi } from 'vitest'
import { extractionScript, type PastedMemo, parseMemos } from './pastedMemos'

test('parses pasted notes with missing or unknown fields', () => {
  const pasted = [
    { id: 7, content: '<p>First</p>\nsecond', date: '2024-01-02', folder: 'F' },
    { noteId: 'n', text: 'only text' },
  ]
  // The first title comes from `<p>First</p>` without its tags, as the content is well-formed
  // HTML. In the second entry `text` fills the content but not the title, so the fallback is used.
  expect(parseMemos(JSON.stringify(pasted), 'Untitled')).toMatchObject([
    { id: '7', title: 'First', folder: 'F', modifyDate: '2024-01-02' },
    { id: 'n', title: 'Untitled', content: 'only text' },
  ])
  expect(parseMemos('{}', '')).toBeNull()
  expect(parseMemos('[]', '')).toBeNull()
  expect(() => parseMemos('[null]', '')).toThrow()
})

let copied = ''
/**
 * Keeps the real timer, since the stub would otherwise call itself.
 */
const inNoTime = setTimeout
vi.stubGlobal('setTimeout', (work: () => void) => inNoTime(work))
// One empty object is enough, since the script only looks at the length of the list.
Element.prototype.getClientRects = () => [{}] as unknown as DOMRectList
Object.defineProperty(navigator, 'clipboard', {
  configurable: true,
  value: {
    async writeText(text: string) {
      copied = text
    },
  },
})

test('the console script finds notes by ARIA roles, and reports those it could not read', async () => {
  document.body.innerHTML = `<nav><ul><li>Menu with a very long name, which is no note at all</li></ul></nav>
    <div role="list"><div role="listitem"><b>Milk</b></div><div role="listitem"><b>Boat</b></div></div>
    <div contenteditable="true"></div>`
  const area = document.querySelector('[contenteditable]') as HTMLElement
  // Only one of the notes opens.
  document.querySelector('b')?.addEventListener('click', () => {
    area.textContent = 'Milk and bread'
  })
  // biome-ignore lint/security/noGlobalEval: this is what a console does
  await globalThis.eval(extractionScript('oppoCloud'))
  // Pressing `Boat` leaves `Milk and bread` in the editor, so the script falls back to the words
  // in the list.
  expect(JSON.parse(copied)).toEqual([
    { id: '1', title: 'Milk', content: 'Milk and bread', date: '', folder: '' },
    { id: '2', title: 'Boat', content: 'Boat', date: '', folder: '' },
  ])
})

test('the console script reads all folders, and scrolls through virtual lists', async () => {
  const folders = { Home: ['Milk', 'Boat', 'Rent'], Work: ['Plan', 'Desk'] }
  document.body.innerHTML = `<nav><a href="/photos" tabindex="0">Photos</a></nav>
    <aside>${Object.entries(folders).map(([name, { length }]) => `<div role="treeitem"><b>${name}</b>\n${length}</div>`)}</aside>
    <div role="list"></div><div contenteditable="true"></div>`
  const list = document.querySelector('[role=list]') as HTMLElement
  const area = document.querySelector('[contenteditable]') as HTMLElement
  // Imitates a virtual list with two rendered entries. Scrolling moves it on by one until the last
  // two show: for the three titles of `Home`, `from` goes from 0 to 1 and stays there, so the next
  // round finds nothing new.
  const show = (titles: readonly string[], from: number) => {
    list.innerHTML = titles
      .slice(from, from + 2)
      .map((title) => `<div role="listitem"><b>${title}</b></div>`)
      .join('')
    for (const entry of list.querySelectorAll('b')) {
      entry.onclick = () => {
        area.textContent = `${entry.textContent} and more`
      }
    }
    for (const entry of list.children) entry.scrollIntoView = () => show(titles, Math.min(from + 1, titles.length - 2))
  }
  for (const [at, titles] of Object.values(folders).entries()) {
    document.querySelectorAll('aside b')[at]?.addEventListener('click', () => show(titles, 0))
  }
  // biome-ignore lint/security/noGlobalEval: this is what a console does
  await globalThis.eval(extractionScript('iCloud'))
  expect(JSON.parse(copied).map((note: PastedMemo) => `${note.folder}: ${note.title}`)).toEqual([
    'Home: Milk',
    'Home: Boat',
    'Home: Rent',
    'Work: Plan',
    'Work: Desk',
  ])
})
