import { expect, test } from 'vitest'
import { extractionScript, parseMemos } from './pastedMemos'

test('pasted notes are taken as far as they can be recognised', () => {
  const pasted = [
    { id: 7, content: '<p>First</p>\nsecond', date: '2024-01-02', folder: 'F' },
    { noteId: 'n', text: 'only text' },
  ]
  expect(parseMemos(JSON.stringify(pasted), 'Untitled')).toMatchObject([
    { id: '7', title: 'First', folder: 'F', modifyDate: '2024-01-02' },
    { id: 'n', title: 'Untitled', content: 'only text' },
  ])
  expect(parseMemos('{}', '')).toBeNull()
  expect(parseMemos('[]', '')).toBeNull()
  expect(() => parseMemos('[null]', '')).toThrow()
})

test('the script for the console reads a page by its roles and says what it has missed', async () => {
  document.body.innerHTML = `<nav><ul><li>Menu with a very long name, which is no note at all</li></ul></nav>
    <div role="list"><div role="listitem"><b>Milk</b></div><div role="listitem"><b>Boat</b></div></div>
    <div contenteditable="true"></div>`
  const area = document.querySelector('[contenteditable]') as HTMLElement
  // The page opens one of them only.
  document.querySelector('b')?.addEventListener('click', () => {
    area.textContent = 'Milk and bread'
  })
  Element.prototype.getClientRects = () => [{}] as unknown as DOMRectList
  let copied = ''
  Object.defineProperty(navigator, 'clipboard', {
    configurable: true,
    value: {
      async writeText(text: string) {
        copied = text
      },
    },
  })
  // biome-ignore lint/security/noGlobalEval: this is what a console does
  await globalThis.eval(extractionScript('oppoCloud'))
  expect(JSON.parse(copied)).toEqual([
    { id: '1', title: 'Milk', content: 'Milk and bread', date: '', folder: '' },
    { id: '2', title: 'Boat', content: 'Boat', date: '', folder: '' },
  ])
})
