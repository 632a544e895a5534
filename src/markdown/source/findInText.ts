import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  SearchQuery,
  search,
  setSearchQuery,
} from '@codemirror/search'
import type { Extension } from '@codemirror/state'
import { type Command, EditorView, keymap, type Panel } from '@codemirror/view'
import { t } from '@/i18n'

/** The browser's own search sees only the lines on screen: the others are not in the page. */
export const findInText: Extension = [
  search({ top: true, createPanel }),
  keymap.of([
    { key: 'Mod-f', run: openSearchPanel, preventDefault: true },
    { key: 'F3', run: findNext, shift: findPrevious, preventDefault: true },
    { key: 'Mod-g', run: findNext, shift: findPrevious, preventDefault: true },
    { key: 'Escape', run: closeSearchPanel },
  ]),
  EditorView.theme({
    '.cm-panels': { backgroundColor: 'transparent', color: 'inherit', border: 'none', zIndex: '5' },
    '.cm-searchMatch': { backgroundColor: 'var(--color-warning-muted)', borderRadius: '2px' },
    '.cm-searchMatch-selected': { backgroundColor: 'var(--pm-selection)' },
  }),
]

function createPanel(view: EditorView): Panel {
  const field = document.createElement('input')
  field.className = 'ui-field h-7 min-w-0 flex-1'
  field.placeholder = t('searchReplace.findPlaceholder')
  field.ariaLabel = field.placeholder
  field.setAttribute('main-field', 'true')
  field.value = getSearchQuery(view.state).search
  field.addEventListener('input', () => {
    const query = new SearchQuery({ search: field.value, literal: true })
    view.dispatch({ effects: setSearchQuery.of(query) })
    if (query.valid) showFirst(view, query)
  })

  const dom = document.createElement('div')
  dom.className = 'ui-panel ml-auto flex w-80 max-w-full items-center gap-1 p-1'
  dom.append(
    field,
    button('↑', t('searchReplace.prev'), () => findPrevious(view)),
    button('↓', t('searchReplace.next'), () => findNext(view)),
    button('×', t('searchReplace.close'), () => closeSearchPanel(view)),
  )
  dom.addEventListener('keydown', (event) => {
    if (event.isComposing || event.keyCode === 229) return
    const isModified = event.ctrlKey || event.metaKey
    const find = event.shiftKey ? findPrevious : findNext
    const keys: Record<string, Command> = { Escape: closeSearchPanel, F3: find }
    if (event.target === field) keys.Enter = find
    const command = isModified ? { f: openSearchPanel, g: find }[event.key.toLowerCase()] : keys[event.key]
    if (!command) return
    event.preventDefault()
    event.stopPropagation()
    command(view)
  })
  return {
    dom,
    top: true,
    mount: () => field.select(),
    update({ state }) {
      const { search: wanted } = getSearchQuery(state)
      if (wanted !== field.value) field.value = wanted
    },
  }
}

/** What a note was found by, brought to the middle of the screen. */
export function showFoundWords(view: EditorView, words: string): void {
  const query = new SearchQuery({ search: words.trim(), literal: true })
  if (query.valid) showFirst(view, query)
}

/** While a word is being typed its first place stays the same, as long as it fits. */
function showFirst(view: EditorView, query: SearchQuery): void {
  const { from } = view.state.selection.main
  const behind = query.getCursor(view.state, from).next()
  const { value, done } = behind.done ? query.getCursor(view.state).next() : behind
  if (done) return
  view.dispatch({
    selection: { anchor: value.from, head: value.to },
    effects: EditorView.scrollIntoView(value.from, { y: 'center' }),
  })
}

function button(text: string, label: string, run: () => void): HTMLElement {
  const element = document.createElement('button')
  element.type = 'button'
  element.className = 'ui-icon-button'
  element.title = label
  element.ariaLabel = label
  element.textContent = text
  element.addEventListener('click', run)
  return element
}
