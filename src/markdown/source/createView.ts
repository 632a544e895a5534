import {
  defaultKeymap,
  history,
  historyField,
  historyKeymap,
  indentWithTab,
  redo,
  toggleBlockComment,
  toggleComment,
  undo,
} from '@codemirror/commands'
import { insertNewlineContinueMarkupCommand, markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { indentOnInput, syntaxTree } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { Compartment, EditorState, type Extension, Prec, Text } from '@codemirror/state'
import { type Command, drawSelection, dropCursor, EditorView, keymap, placeholder, ViewPlugin } from '@codemirror/view'
import type { SyntaxNode } from '@lezer/common'
import { watchTabIndentation } from '@/lib/watchTabIndentation'
import { isApplicationKey } from '@/shell/shortcuts'
import { appearance, listMarkTags, themeFor } from './appearance'
import { blockMarkerSet, markersIn } from './blockMarkerSet'
import { findInText } from './findInText'
import { frontMatter } from './frontMatter'
import { lineClicks } from './lineClicks'
import { listIndentation } from './listIndentation'
import { pastedCell } from './pastedCell'
import { pastedFootnotes } from './pastedFootnotes'

/** Where an editor's text comes from, with the undo history and the commands of the undo buttons that go with it. */
export interface TextSource {
  /** Its lines end in line feeds. */
  text: string
  extensions: Extension
  undo: Command
  redo: Command
  /** Of what was done until now, nothing can be taken back any more. */
  forget(view: EditorView): void
}

/** Else the one that leads into the tree would delete a line as well. */
const applicationKeys = Prec.highest(EditorView.domEventHandlers({ keydown: isApplicationKey }))

/** The component knows Ctrl+Shift+Z on some systems only. */
const redoKey = { key: 'Mod-Shift-z', run: redo, preventDefault: true }

/** Comments are for programs: here they hide what was written. */
const proseKeymap = defaultKeymap.filter(({ run }) => run !== toggleComment && run !== toggleBlockComment)

const tabLeavesText = ViewPlugin.define((view) => ({
  destroy: watchTabIndentation(view.contentDOM, (isIndenting) => view.setTabFocusMode(!isIndenting)),
}))

const sourceSlot = new Compartment()
const themeSlot = new Compartment()
const editableSlot = new Compartment()
const liveSlot = new Compartment()

/** `before`: what could be undone in the editor that showed this text until now. */
export function localTextSource(text: string, before?: unknown): TextSource {
  const past = before ? historyField.init(() => before) : []
  const extensions = [past, history(), keymap.of([...historyKeymap, redoKey])]
  return {
    text,
    extensions,
    undo,
    redo,
    forget(view) {
      setTextSource(view, { extensions: [] })
      setTextSource(view, localTextSource(text))
    },
  }
}

export const markdownSyntax = markdown({
  base: markdownLanguage,
  codeLanguages: languages,
  completeHTMLTags: false,
  extensions: [listMarkTags, frontMatter],
})

/** An empty item ends its list, also the second one, which else would get a blank line above. */
const continueList = insertNewlineContinueMarkupCommand({ nonTightLists: false })
const listEnd = Prec.high(keymap.of([{ key: 'Enter', run: (view) => leaveList(view) || continueList(view) }]))
const emptyItem = /^(?:[-*+]|\d{1,9}[.)])[ \t]+(?:\[[ xX]\][ \t]*)?$/

/** With a blank line in between: what is written next would else belong to the last item. */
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

const sheetLook: Extension = [EditorView.lineWrapping, listEnd, markdownSyntax, indentOnInput(), appearance]

interface MarkdownViewOptions {
  parent: HTMLElement
  source: TextSource
  editable: boolean
  isDark: boolean
  placeholder: string
  /** For those who don't see it. */
  label?: string
  /** Language, colours and how lines wrap; without it those of a note of ordinary size. */
  look?: Extension
  /** What the caller listens to. It comes before the component's own keys. */
  extensions: Extension
}

/** The source editor of a Markdown note, without anything around it. */
export function createMarkdownView(options: MarkdownViewOptions): EditorView {
  const { parent, source, editable, isDark, extensions, look = sheetLook, label = options.placeholder } = options
  const view = new EditorView({
    parent,
    // The component would look for other line ends, which takes three times as long.
    doc: Text.of(source.text.split('\n')),
    extensions: [
      applicationKeys,
      sourceSlot.of(source.extensions),
      EditorState.allowMultipleSelections.of(true),
      drawSelection(),
      dropCursor(),
      markersIn(source.text),
      blockMarkerSet,
      lineClicks,
      pastedFootnotes,
      findInText,
      EditorView.contentAttributes.of({ spellcheck: 'false', 'aria-label': label }),
      placeholder(options.placeholder),
      look,
      themeSlot.of(themeFor(isDark)),
      editableSlot.of(editability(editable)),
      liveSlot.of([]),
      extensions,
      // Cells of other notes are taken by the caller, with all that is in them.
      pastedCell,
      keymap.of([...proseKeymap, listIndentation, indentWithTab]),
      tabLeavesText,
    ],
  })
  view.setTabFocusMode(true)
  return view
}

function editability(editable: boolean): Extension {
  return [
    EditorView.editable.of(editable),
    EditorState.readOnly.of(!editable),
    // A locked text still takes the focus: it can be searched and copied by its own keys.
    editable ? [] : EditorView.contentAttributes.of({ tabindex: '0' }),
  ]
}

/** Caret, scroll place and view mode stay. The text on screen has to be the source's own by now. */
export function setTextSource(view: EditorView, { extensions }: Pick<TextSource, 'extensions'>): void {
  view.dispatch({ effects: sourceSlot.reconfigure(extensions) })
}

export function setDarkTheme(view: EditorView, isDark: boolean): void {
  if (view.state.facet(EditorView.darkTheme) === isDark) return
  view.dispatch({ effects: themeSlot.reconfigure(themeFor(isDark)) })
}

export function setEditable(view: EditorView, editable: boolean): void {
  if (view.state.readOnly !== editable) return
  view.dispatch({ effects: editableSlot.reconfigure(editability(editable)) })
}

/** Nothing: the whole text is shown as it is written. */
export function setLivePreview(view: EditorView, extension: Extension): void {
  view.dispatch({ effects: liveSlot.reconfigure(extension) })
}
