/*
 * Provides find and replace for the editor, with a panel of its own on top of CodeMirror's search
 * state. The query in the editor state is what counts: the fields write to it through effects, and
 * the panel's `update` copies it back and schedules a new count. Queries carry a filter that skips
 * hidden text, added either on creation or by a transaction extender. Matches are selected with
 * the user event `select.search`, from which a state field learns whether closing the panel should
 * collapse the selection.
 */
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
import { type Command, EditorView, keymap, type Panel, runScopeHandlers } from '@codemirror/view'
import { t } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { getShortcutKey } from '@/lib/shortcutKey'
import { findWordEnd } from '@/lib/textWords'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { toast } from '@/shell/feedback'
import { isVisible } from './hiddenBlockMarkers'
import '@/editor/texts'

const countDelay = 100
const maxCounted = 1000

/**
 * A single shared function, because `skipHiddenText` recognizes filtered queries by its identity.
 */
const isVisibleMatch: SearchQuery['test'] = (_match, state, from, to) => isVisible(state, from, to)

/** Adds the filter for hidden text to queries that CodeMirror creates from the selection. */
const skipHiddenText = EditorState.transactionExtender.of(({ effects }) => {
  const query = effects.findLast((effect) => effect.is(setSearchQuery))?.value as SearchQuery | undefined
  // Queries from `createQuery` already have the filter and pass unchanged.
  if (!query || query.test === isVisibleMatch) return null
  // Copies the other options of the query. The added effect comes after the original one, so the
  // filtered query is the one that stays.
  return { effects: setSearchQuery.of(new SearchQuery({ ...query, test: isVisibleMatch })) }
})

/** Whether the selection was made by the search instead of the user. */
const isMatchSelected = StateField.define<boolean>({
  create: () => false,
  // Transactions that set no selection keep the value. Any other explicit selection, such as a
  // click, resets it to false.
  update: (before, transaction) =>
    transaction.selection
      ? transaction.isUserEvent('select.search') || transaction.isUserEvent('input.replace')
      : before,
})

/** Places the caret after the match, because typing would otherwise replace it. */
function endSearch(view: EditorView): boolean {
  const { state } = view
  // Returning false lets Escape reach other key bindings while no panel is open.
  if (!searchPanelOpen(state)) return false
  if (state.field(isMatchSelected)) view.dispatch({ selection: { anchor: state.selection.main.to } })
  return closeSearchPanel(view)
}

/** Search in the text. The browser's own search only finds visible lines, because others aren't in the page. */
export const findInText: Extension = [
  search({ top: true, createPanel }),
  skipHiddenText,
  isMatchSelected,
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

/**
 * Scrolls to the first match of the query from which the note was opened. Places the caret after the word that contains
 * it, so that typing neither replaces nor splits the word.
 */
export function goToSearchMatch(view: EditorView, text: string): void {
  const query = createQuery(text.trim())
  if (!query.valid) return
  selectFirstMatch(view, query, 0)
  // Read from the view again, because selecting the match has replaced its state.
  const { to } = view.state.selection.main
  const line = view.state.doc.lineAt(to)
  // For example, `wor` in `one word` matches 4 to 7, and the caret goes to 8. Without a user
  // event, this selection doesn't count as a match, so Escape won't move it later.
  view.dispatch({ selection: { anchor: line.from + findWordEnd(line.text, to - line.from) } })
  // On touch devices, the on-screen keyboard would cover the match.
  if (!isTouchDevice()) view.focus()
}

/**
 * `literal` keeps sequences like `\n` as typed instead of turning them into line breaks. An empty
 * text gives an invalid query, which callers must check.
 */
function createQuery(text: string, replace = ''): SearchQuery {
  return new SearchQuery({ search: text, replace, literal: true, test: isVisibleMatch })
}

function createPanel(view: EditorView): Panel {
  const findField = input(t('searchReplace.findPlaceholder'))
  // CodeMirror looks for this attribute to focus and select the field when the search is opened
  // again.
  findField.setAttribute('main-field', 'true')
  findField.value = getSearchQuery(view.state).search

  function onFindInput(event: Event): void {
    // Leaves the replacement empty. `runReplaceCommand` sets it just before it is needed.
    const query = createQuery(findField.value)
    view.dispatch({ effects: setSearchQuery.of(query) })
    // Doesn't search for the unfinished text of an input method.
    if (query.valid && !(event as InputEvent).isComposing) selectFirstMatch(view, query)
  }

  findField.addEventListener('input', onFindInput)
  // This event has no `isComposing`, so the finished text is searched now.
  findField.addEventListener('compositionend', onFindInput)

  const replaceField = input(t('searchReplace.replacePlaceholder'))

  /** Whether undoing reverts a replacement. After typing into a field, it belongs to that field again. */
  let hasReplaced = false

  // CodeMirror's commands take the query from the state, so the current values of both fields must
  // be dispatched before the command runs.
  function runReplaceCommand(command: Command): boolean {
    const query = createQuery(findField.value, replaceField.value)
    view.dispatch({ effects: setSearchQuery.of(query) })
    return query.valid && command(view)
  }

  function replaceAllMatches(): boolean {
    return runReplaceCommand(() => {
      // Counted before replacing, since the matches are gone afterwards, and without a limit, so
      // that the message gives the full number.
      const { count } = countMatches(view.state)
      if (replaceAll(view)) toast.success(t('searchReplace.replacedCount', { count }))
      return true
    })
  }

  const counter = document.createElement('output')
  counter.className = 'min-w-12 px-1 text-center text-sm text-tertiary tabular-nums'
  let countTimer: ReturnType<typeof setTimeout> | undefined

  /** Counts matches after a pause, because this searches the whole text. */
  function scheduleCount(): void {
    clearTimeout(countTimer)
    countTimer = setTimeout(() => {
      // With 1000 matches or more, the counter shows for example `3/1000+`. A selected match
      // beyond the limit gives 0 as its number.
      const { selectedNumber, count } = countMatches(view.state, maxCounted)
      counter.textContent = `${selectedNumber}/${count}${count === maxCounted ? '+' : ''}`
    }, countDelay)
  }

  const findRow = row(
    findField,
    counter,
    iconButton('↑', t('searchReplace.prev'), () => findPrevious(view)),
    iconButton('↓', t('searchReplace.next'), () => findNext(view)),
    iconButton('×', t('searchReplace.close'), () => endSearch(view)),
  )
  const replaceRow = row(
    replaceField,
    textButton(t('searchReplace.replace'), () => runReplaceCommand(replaceNext)),
    textButton(t('searchReplace.replaceAll'), replaceAllMatches),
  )
  replaceRow.hidden = view.state.readOnly

  const dom = document.createElement('div')
  dom.className = 'ui-panel mt-1 mr-2 ml-auto w-[340px] max-w-[calc(100%-1rem)] space-y-1 p-1'
  dom.append(findRow, replaceRow)
  // Assigning `value` in code fires no input event, so `update` doesn't reset the flag.
  dom.addEventListener('input', () => {
    hasReplaced = false
  })
  dom.addEventListener('keydown', (event) => {
    // Enter and Escape may belong to the input method while it is composing.
    if (isComposing(event)) return
    const isModified = event.ctrlKey || event.metaKey
    const findNextOrPrevious = event.shiftKey ? findPrevious : findNext
    const keys: Record<string, Command> = { Escape: endSearch, F3: findNextOrPrevious }
    if (event.target === findField) keys.Enter = findNextOrPrevious
    if (event.target === replaceField) keys.Enter = () => runReplaceCommand(replaceNext)
    const modifierKeys: Record<string, Command> = { f: openSearchPanel, g: findNextOrPrevious }
    if (event.target === replaceField) modifierKeys.enter = replaceAllMatches
    // Passes undo and redo on to the key bindings of the editor, although the focus is in the
    // panel. Otherwise no command is found and the browser undoes the typing in the field.
    if (hasReplaced) modifierKeys.z = modifierKeys.y = () => runScopeHandlers(view, event, 'editor')
    // With Ctrl or Cmd held, the plain keys don't apply: Ctrl+Enter replaces all matches in the
    // replace field, but does nothing in the find field.
    const command = isModified ? modifierKeys[getShortcutKey(event)] : keys[event.key]
    if (!command) return
    event.preventDefault()
    event.stopPropagation()
    command(view)
  })
  return {
    dom,
    top: true,
    mount() {
      findField.select()
      scheduleCount()
    },
    // A pending count would otherwise still run after the panel is closed.
    destroy: () => clearTimeout(countTimer),
    update({ state, startState, docChanged, selectionSet, transactions }) {
      if (transactions.some((transaction) => transaction.isUserEvent('input.replace'))) hasReplaced = true
      // Compares queries by identity, so dispatching an equal but new query also counts again.
      if (docChanged || selectionSet || getSearchQuery(state) !== getSearchQuery(startState)) scheduleCount()
      const { search: queryText } = getSearchQuery(state)
      // They differ when the query was set from outside the panel, for example from the selected
      // text when the search is opened.
      if (queryText !== findField.value) findField.value = queryText
      replaceRow.hidden = state.readOnly
    },
  }
}

/** Counts matches. `selectedNumber` is the number of the selected one, starting with 1. */
function countMatches(state: EditorState, max = Number.POSITIVE_INFINITY): { selectedNumber: number; count: number } {
  const query = getSearchQuery(state)
  const { from, to } = state.selection.main
  const result = { selectedNumber: 0, count: 0 }
  if (!query.valid) return result
  // Needs the whole state, not just the document, because the filter for hidden text reads it.
  const matches = query.getCursor(state)
  for (let match = matches.next(); !match.done && result.count < max; match = matches.next()) {
    result.count += 1
    // Only an exact match of both ends counts. With 14 to 18 selected in `one word, two words`,
    // searching `word` gives 2 of 2; a caret gives 0 of 2.
    if (match.value.from === from && match.value.to === to) result.selectedNumber = result.count
  }
  return result
}

/** Starts at the current position by default, so that the match stays the same while the query is typed. */
function selectFirstMatch(view: EditorView, query: SearchQuery, from = view.state.selection.main.from): void {
  // Starts at the beginning of the selection, not its end. With `word` selected at 4, typing
  // `words` tries 4 again before moving on to 14.
  const nextMatch = query.getCursor(view.state, from).next()
  // Wraps around to the start of the text if nothing follows.
  const { value, done } = nextMatch.done ? query.getCursor(view.state).next() : nextMatch
  // Without a match, selection and scroll position stay as they are.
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
  // The class `flex` would otherwise override the `hidden` attribute, and the replace row would
  // stay visible in read-only notes.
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
  // The visible text is just a symbol, so the label serves as tooltip and as name for screen
  // readers.
  element.title = label
  element.ariaLabel = label
  return element
}
