import { findNext, openSearchPanel, replaceAll, SearchQuery, setSearchQuery } from '@codemirror/search'
import { expect, it } from 'vitest'
import { startI18n } from '@/i18n'
import { createMarkdownView, localTextSource } from './createView'

startI18n()
// jsdom has no layout.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList

it('finds and replaces nothing that nobody sees', () => {
  const marker = '^blk_11111111-1111-4111-8111-111111111111'
  const source = localTextSource(`1 one ${marker}\n\n1 two`)
  const view = createMarkdownView({
    ...{ parent: document.body, source, editable: true, dark: false, placeholder: '', extensions: [] },
  })
  openSearchPanel(view)
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ search: '1', replace: '2' })) })
  const places = [1, 2, 3].map(() => findNext(view) && view.state.doc.lineAt(view.state.selection.main.from).number)
  expect(places).toEqual([1, 3, 1])
  replaceAll(view)
  expect(view.state.doc.toString()).toBe(`2 one ${marker}\n\n2 two`)
  view.destroy()
})
