import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  replaceAll,
  replaceNext,
  SearchQuery,
  search,
  searchPanelOpen,
  setSearchQuery,
} from '@codemirror/search'
import { EditorState, type Extension, StateField } from '@codemirror/state'
import { type Command, EditorView, keymap, type Panel } from '@codemirror/view'
import { t } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { toast } from '@/shell/feedback'
import { isShown } from './blockMarkerSet'
import '@/editor/texts'

const countDelay = 100
const maxCounted = 1000

const isFindable: SearchQuery['test'] = (_match, state, from, to) => isShown(state, from, to)

/** Adds the filter for hidden text to queries that the component creates from the selection. */
const findOnlyShown = EditorState.transactionExtender.of(({ effects }) => {
  const query = effects.findLast((effect) => effect.is(setSearchQuery))?.value as SearchQuery | undefined
  if (!query || query.test === isFindable) return null
  return { effects: setSearchQuery.of(new SearchQuery({ ...query, test: isFindable })) }
})

/** Whether the selection was made by the search instead of the user. */
const isFoundSelected = StateField.define<boolean>({
  create: () => false,
  update: (before, transaction) =>
    transaction.selection
      ? transaction.isUserEvent('select.search') || transaction.isUserEvent('input.replace')
      : before,
})

/** Places the caret after the match, because typing would otherwise replace it. */
function endSearch(view: EditorView): boolean {
  const { state } = view
  if (!searchPanelOpen(state)) return false
  if (state.field(isFoundSelected)) view.dispatch({ selection: { anchor: state.selection.main.to } })
  return closeSearchPanel(view)
}

/** Search in the text. The browser's own search only finds visible lines, because others aren't in the page. */
export const findInText: Extension = [
  search({ top: true, createPanel }),
  findOnlyShown,
  isFoundSelected,
  keymap.of([
    { key: 'Mod-f', run: openSearchPanel, preventDefault: true },
    { key: 'F3', run: findNext, shift: findPrevious, preventDefault: true },
    { key: 'Mod-g', run: findNext, shift: findPrevious, preventDefault: true },
    { key: 'Escape', run: endSearch },
  ]),
  EditorView.theme({
    '.cm-panels': { backgroundColor: 'transparent', color: 'inherit', border: 'none', zIndex: '5' },
    '.cm-searchMatch': { backgroundColor: 'var(--color-warning-muted)', borderRadius: '2px' },
    '.cm-searchMatch-selected': { backgroundColor: 'var(--pm-selection)' },
  }),
]

/** Scrolls to the first match of the query from which the note was opened. */
export function showFoundWords(view: EditorView, text: string): void {
  const query = queryFor(text.trim())
  if (query.valid) showFirst(view, query)
}

/** The same, but places the caret after the match, so that typing doesn't replace it. */
export function goToFoundWords(view: EditorView, text: string): void {
  showFoundWords(view, text)
  view.dispatch({ selection: { anchor: view.state.selection.main.to } })
  // On touch devices, the on-screen keyboard would cover the match.
  if (!isTouchDevice()) view.focus()
}

function queryFor(text: string, replace = ''): SearchQuery {
  return new SearchQuery({ search: text, replace, literal: true, test: isFindable })
}

function createPanel(view: EditorView): Panel {
  const find = input(t('searchReplace.findPlaceholder'))
  find.setAttribute('main-field', 'true')
  find.value = getSearchQuery(view.state).search

  function seek(event: Event): void {
    const query = queryFor(find.value)
    view.dispatch({ effects: setSearchQuery.of(query) })
    // Doesn't search for unfinished compositions.
    if (query.valid && !(event as InputEvent).isComposing) showFirst(view, query)
  }

  find.addEventListener('input', seek)
  find.addEventListener('compositionend', seek)

  const replacement = input(t('searchReplace.replacePlaceholder'))

  function replaceBy(command: Command): boolean {
    const query = queryFor(find.value, replacement.value)
    view.dispatch({ effects: setSearchQuery.of(query) })
    return query.valid && command(view)
  }

  function replaceEach(): boolean {
    return replaceBy(() => {
      const { count } = countPlaces(view.state)
      if (replaceAll(view)) toast.success(t('searchReplace.replacedCount', { count }))
      return true
    })
  }

  const counter = document.createElement('output')
  counter.className = 'min-w-12 px-1 text-center text-sm text-tertiary tabular-nums'
  let counting: ReturnType<typeof setTimeout> | undefined

  /** Counts matches after a pause, because this searches the whole text. */
  function countSoon(): void {
    clearTimeout(counting)
    counting = setTimeout(() => {
      const { at, count } = countPlaces(view.state, maxCounted)
      counter.textContent = `${at}/${count}${count === maxCounted ? '+' : ''}`
    }, countDelay)
  }

  const finding = row(
    find,
    counter,
    iconButton('↑', t('searchReplace.prev'), () => findPrevious(view)),
    iconButton('↓', t('searchReplace.next'), () => findNext(view)),
    iconButton('×', t('searchReplace.close'), () => endSearch(view)),
  )
  const replacing = row(
    replacement,
    textButton(t('searchReplace.replace'), () => replaceBy(replaceNext)),
    textButton(t('searchReplace.replaceAll'), replaceEach),
  )
  replacing.hidden = view.state.readOnly

  const dom = document.createElement('div')
  dom.className = 'ui-panel mt-1 mr-2 ml-auto w-[340px] max-w-[calc(100%-1rem)] space-y-1 p-1'
  dom.append(finding, replacing)
  dom.addEventListener('keydown', (event) => {
    if (isComposing(event)) return
    const isModified = event.ctrlKey || event.metaKey
    const findOn = event.shiftKey ? findPrevious : findNext
    const keys: Record<string, Command> = { Escape: endSearch, F3: findOn }
    if (event.target === find) keys.Enter = findOn
    if (event.target === replacement) keys.Enter = () => replaceBy(replaceNext)
    const modified: Record<string, Command> = { f: openSearchPanel, g: findOn }
    if (event.target === replacement) modified.enter = replaceEach
    const command = isModified ? modified[event.key.toLowerCase()] : keys[event.key]
    if (!command) return
    event.preventDefault()
    event.stopPropagation()
    command(view)
  })
  return {
    dom,
    top: true,
    mount() {
      find.select()
      countSoon()
    },
    destroy: () => clearTimeout(counting),
    update({ state, startState, docChanged, selectionSet }) {
      if (docChanged || selectionSet || getSearchQuery(state) !== getSearchQuery(startState)) countSoon()
      const { search: wanted } = getSearchQuery(state)
      if (wanted !== find.value) find.value = wanted
      replacing.hidden = state.readOnly
    },
  }
}

/** Counts matches. `at` is the number of the selected one, starting with 1. */
function countPlaces(state: EditorState, max = Number.POSITIVE_INFINITY): { at: number; count: number } {
  const query = getSearchQuery(state)
  const { from, to } = state.selection.main
  const places = { at: 0, count: 0 }
  if (!query.valid) return places
  const matches = query.getCursor(state)
  for (let match = matches.next(); !match.done && places.count < max; match = matches.next()) {
    places.count += 1
    if (match.value.from === from && match.value.to === to) places.at = places.count
  }
  return places
}

/** Shows the first match from the current position, so that it stays the same while the query is typed. */
function showFirst(view: EditorView, query: SearchQuery): void {
  const { from } = view.state.selection.main
  const behind = query.getCursor(view.state, from).next()
  const { value, done } = behind.done ? query.getCursor(view.state).next() : behind
  if (done) return
  view.dispatch({
    selection: { anchor: value.from, head: value.to },
    userEvent: 'select.search',
    effects: EditorView.scrollIntoView(value.from, { y: 'center' }),
  })
}

function input(label: string): HTMLInputElement {
  const field = document.createElement('input')
  field.className = 'ui-field h-7 min-w-0 flex-1 pointer-coarse:h-9'
  field.placeholder = label
  field.ariaLabel = label
  return field
}

function row(...parts: HTMLElement[]): HTMLElement {
  const element = document.createElement('div')
  element.className = 'flex items-center gap-1 [&[hidden]]:hidden'
  element.append(...parts)
  return element
}

function textButton(text: string, run: () => void): HTMLElement {
  const element = button('ui-button', text, run)
  element.dataset.variant = 'outline'
  element.dataset.size = 'sm'
  return element
}

function button(className: string, text: string, run: () => void): HTMLElement {
  const element = document.createElement('button')
  element.type = 'button'
  element.className = className
  element.textContent = text
  element.addEventListener('click', run)
  return element
}

function iconButton(text: string, label: string, run: () => void): HTMLElement {
  const element = button('ui-icon-button', text, run)
  element.title = label
  element.ariaLabel = label
  return element
}
