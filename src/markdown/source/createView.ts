import {
  defaultKeymap,
  history,
  historyField,
  historyKeymap,
  indentWithTab,
  insertBlankLine,
  redo,
  toggleBlockComment,
  toggleComment,
  undo,
} from '@codemirror/commands'
import { insertNewlineContinueMarkupCommand, markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { indentOnInput, syntaxTree } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { Compartment, EditorSelection, EditorState, type Extension, Prec, Text } from '@codemirror/state'
import { type Command, drawSelection, dropCursor, EditorView, keymap, placeholder, ViewPlugin } from '@codemirror/view'
import type { SyntaxNode } from '@lezer/common'
import { watchTabIndentation } from '@/lib/watchTabIndentation'
import { isApplicationKey } from '@/shell/shortcuts'
import { appearance, listMarkerStyle, themeFor } from './appearance'
import { correctComposedPositions } from './composedPositions'
import { findInText } from './findInText'
import { typeAfterFormattedText } from './formattedSelection'
import { frontMatter } from './frontMatter'
import { hiddenBlockMarkers, initMarkers } from './hiddenBlockMarkers'
import { lineClicks } from './lineClicks'
import { linkInput } from './linkInput'
import { listIndentation } from './listIndentation'
import { pastedCell } from './pastedCell'
import { pastedFootnotes } from './pastedFootnotes'
import { tableCells } from './tableCells'

export interface TextSource {
  /** The text with LF line endings. */
  text: string
  extensions: Extension
  undo: Command
  redo: Command
  clearHistory(view: EditorView): void
}

/** Ignores shortcuts of the application. Otherwise, the one for the tree would also delete a line. */
const applicationKeys = Prec.highest(EditorView.domEventHandlers({ keydown: isApplicationKey }))

/** CodeMirror binds Ctrl+Shift+Z only on some systems. */
const redoKey = { key: 'Mod-Shift-z', run: redo, preventDefault: true }

/** Without the commands for comments, which would hide text. */
const proseKeymap = defaultKeymap.filter(({ run }) => run !== toggleComment && run !== toggleBlockComment)

/** Begins a new line below the selection. The library alone would delete selected lines below an empty one. */
const addLineBelow: Command = (view) => {
  const { ranges, mainIndex } = view.state.selection
  const carets = ranges.map(({ to }) => EditorSelection.cursor(to))
  view.dispatch({ selection: EditorSelection.create(carets, mainIndex) })
  return insertBlankLine(view)
}

const tabFocusMode = ViewPlugin.define((view) => ({
  destroy: watchTabIndentation(view.contentDOM, (isIndenting) => view.setTabFocusMode(!isIndenting)),
}))

const sourceCompartment = new Compartment()
const themeCompartment = new Compartment()
const editableCompartment = new Compartment()
const livePreviewCompartment = new Compartment()

/** A text that isn't shared. `previousHistory` is the undo history of the previous editor. */
export function createLocalTextSource(text: string, previousHistory?: unknown): TextSource {
  const initialHistory = previousHistory ? historyField.init(() => previousHistory) : []
  const extensions = [initialHistory, history(), keymap.of([...historyKeymap, redoKey])]
  return {
    text,
    extensions,
    undo,
    redo,
    clearHistory(view) {
      setTextSource(view, { extensions: [] })
      setTextSource(view, createLocalTextSource(text))
    },
  }
}

export const markdownSyntax = markdown({
  base: markdownLanguage,
  codeLanguages: languages,
  completeHTMLTags: false,
  extensions: [listMarkerStyle, frontMatter],
})

/** Continues lists. An empty item ends its list, even if it is the second one. */
const continueList = insertNewlineContinueMarkupCommand({ nonTightLists: false })
const enterKey = Prec.high(keymap.of([{ key: 'Enter', run: (view) => leaveList(view) || continueList(view) }]))
const emptyItem = /^(?:[-*+]|\d{1,9}[.)])[ \t]+(?:\[[ xX]\][ \t]*)?$/

/** Ends a list with an empty line, because the next text would otherwise belong to the last item. */
const leaveList: Command = ({ state, dispatch }) => {
  const { head, empty } = state.selection.main
  const line = state.doc.lineAt(head)
  const isItem = empty && head === line.to && line.number > 1 && emptyItem.test(line.text)
  if (!isItem || !state.doc.line(line.number - 1).text.trim() || state.selection.ranges.length > 1) return false
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(line.from + 1, -1)
  while (node && node.name !== 'ListItem') node = node.parent
  if (!node) return false
  const changes = { from: line.from, to: line.to, insert: state.lineBreak }
  dispatch(state.update({ changes, selection: { anchor: line.from + 1 }, scrollIntoView: true, userEvent: 'input' }))
  return true
}

const defaults: Extension = [EditorView.lineWrapping, enterKey, markdownSyntax, indentOnInput(), appearance]

interface MarkdownViewOptions {
  parent: HTMLElement
  source: TextSource
  editable: boolean
  isDark: boolean
  placeholder: string
  /** Label for screen readers. */
  label?: string
  /** Language, colors and line wrapping. Defaults to those for notes of ordinary size. */
  presentation?: Extension
  /** Extensions of the caller, which take precedence over the default keys. */
  extensions: Extension
}

export function createMarkdownView(options: MarkdownViewOptions): EditorView {
  const { parent, source, editable, isDark, extensions, presentation = defaults, label = options.placeholder } = options
  const view = new EditorView({
    parent,
    // Splitting here is three times faster, because CodeMirror would check for other line endings.
    doc: Text.of(source.text.split('\n')),
    extensions: [
      applicationKeys,
      sourceCompartment.of(source.extensions),
      EditorState.allowMultipleSelections.of(true),
      drawSelection(),
      dropCursor(),
      initMarkers(source.text),
      hiddenBlockMarkers,
      lineClicks,
      pastedFootnotes,
      linkInput,
      typeAfterFormattedText,
      findInText,
      EditorView.contentAttributes.of({ spellcheck: 'false', 'aria-label': label }),
      placeholder(options.placeholder),
      presentation,
      themeCompartment.of(themeFor(isDark)),
      editableCompartment.of(editability(editable)),
      livePreviewCompartment.of([]),
      extensions,
      // Cells of other notes are handled by the caller.
      pastedCell,
      keymap.of([{ key: 'Mod-Enter', run: addLineBelow }, ...proseKeymap, tableCells, listIndentation, indentWithTab]),
      tabFocusMode,
    ],
  })
  correctComposedPositions(view)
  view.setTabFocusMode(true)
  return view
}

function editability(editable: boolean): Extension {
  if (editable) return []
  return [
    EditorView.editable.of(false),
    EditorState.readOnly.of(true),
    // Enter and Backspace in Markdown lists would change read-only texts, too.
    EditorState.changeFilter.of((change) => !change.isUserEvent('input') && !change.isUserEvent('delete')),
    // A read-only text can still be focused, for searching and copying with the keyboard.
    EditorView.contentAttributes.of({ tabindex: '0' }),
  ]
}

/** Changes the text source. The text must be equal; caret, scroll position and view mode are kept. */
export function setTextSource(view: EditorView, { extensions }: Pick<TextSource, 'extensions'>): void {
  view.dispatch({ effects: sourceCompartment.reconfigure(extensions) })
}

export function setDarkTheme(view: EditorView, isDark: boolean): void {
  if (view.state.facet(EditorView.darkTheme) === isDark) return
  view.dispatch({ effects: themeCompartment.reconfigure(themeFor(isDark)) })
}

export function setEditable(view: EditorView, editable: boolean): void {
  if (view.state.readOnly !== editable) return
  view.dispatch({ effects: editableCompartment.reconfigure(editability(editable)) })
}

export function setLivePreview(view: EditorView, extension: Extension): void {
  view.dispatch({ effects: livePreviewCompartment.reconfigure(extension) })
}
