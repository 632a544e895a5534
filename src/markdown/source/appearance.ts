/*
 * Defines how Markdown looks in the source editor: themes for the editor's elements, highlighting
 * for prose and for code, and a plugin that marks lines of fenced code. Highlighting styles single
 * tokens by their syntax tag, while the plugin puts a class on whole lines, which `noteTheme` then
 * styles. Colors come from CSS variables, so they change with the page's design. `appearance`
 * combines the parts for notes, and some parts are exported separately for other editors.
 */
import { markdownLanguage } from '@codemirror/lang-markdown'
import { HighlightStyle, syntaxHighlighting, syntaxTree } from '@codemirror/language'
import type { Extension, Range } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import { styleTags, tags } from '@lezer/highlight'
import type { MarkdownExtension } from '@lezer/markdown'

/**
 * Used for inline monospace text and for whole code lines, so that both look alike.
 */
const codeStyle = { fontFamily: 'var(--mono-font-family)', fontSize: '0.92em' }
/**
 * A variant of the general syntax tag. Highlighters without a rule for it fall back to the style
 * of `processingInstruction`.
 */
const listTag = tags.standard(tags.processingInstruction)
/** Highlights list markers differently from other syntax. */
export const listMarkerStyle: MarkdownExtension = {
  props: [styleTags({ ListMark: listTag, TaskMarker: listTag })],
}

/**
 * The scope limits these rules to Markdown itself, so that code of another language inside a fence
 * doesn't get prose styles.
 */
const proseHighlighting = HighlightStyle.define(
  [
    { tag: tags.heading1, fontSize: '1.6em', fontWeight: '700', lineHeight: '1.4', color: 'var(--pm-heading)' },
    { tag: tags.heading2, fontSize: '1.35em', fontWeight: '700', lineHeight: '1.4', color: 'var(--pm-heading)' },
    { tag: tags.heading3, fontSize: '1.15em', fontWeight: '600', lineHeight: '1.4', color: 'var(--pm-heading)' },
    { tag: tags.heading4, fontSize: '1.05em', fontWeight: '600', color: 'var(--pm-heading)' },
    { tag: [tags.heading5, tags.heading6], fontWeight: '600', color: 'var(--pm-heading)' },
    { tag: tags.strong, fontWeight: '700' },
    { tag: tags.emphasis, fontStyle: 'italic' },
    { tag: tags.strikethrough, textDecoration: 'line-through' },
    { tag: tags.link, color: 'var(--color-accent-strong)', textDecoration: 'underline' },
    { tag: tags.url, color: 'var(--color-accent-strong)' },
    { tag: tags.monospace, ...codeStyle },
    { tag: tags.quote, fontStyle: 'italic', color: 'var(--color-text-secondary)' },
    { tag: [tags.processingInstruction, tags.contentSeparator], color: 'var(--color-text-tertiary)' },
    { tag: listTag, color: 'var(--color-accent-strong)' },
  ],
  { scope: markdownLanguage },
)

/**
 * Has no scope, because the languages inside code fences vary.
 */
const codeHighlighting = HighlightStyle.define([
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], color: 'var(--syntax-word)' },
  { tag: [tags.string, tags.regexp, tags.inserted], color: 'var(--syntax-text)' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], color: 'var(--syntax-number)' },
  { tag: [tags.typeName, tags.className, tags.tagName, tags.propertyName], color: 'var(--syntax-name)' },
  { tag: [tags.comment, tags.meta, tags.deleted], color: 'var(--syntax-note)' },
])

const codeLine = Decoration.line({ class: 'cm-code-line' })

/**
 * The scroller's overflow is visible, so the surrounding element scrolls the text together with
 * the title. The bottom padding lets the last lines move up from the lower edge.
 */
const noteTheme = EditorView.theme({
  '&': { fontSize: '15px' },
  // Like in rich text: phones zoom into the page for smaller fonts.
  '@media (max-width: 767.98px)': { '.cm-scroller': { fontSize: '16px' } },
  '.cm-scroller': { fontFamily: 'var(--editor-font-family)', lineHeight: '1.7', overflow: 'visible' },
  // Wide rendered blocks, such as tables, scroll separately, so that the text keeps its width.
  '.cm-content': { minWidth: '0', padding: '0 0 40vh' },
  '.cm-line': { padding: '0' },
  '.cm-code-line': codeStyle,
})

/** Adds the code style to visible lines of fenced code, which lose it when a language is highlighted. */
const codeLines = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet

    constructor(view: EditorView) {
      this.decorations = findCodeLines(view)
    }

    /**
     * The parser also works in the background, so a new syntax tree can arrive without any change
     * of text or viewport. Without the last check, fences found late would stay unstyled until the
     * next edit or scroll.
     */
    update({ docChanged, viewportChanged, startState, state, view }: ViewUpdate) {
      if (docChanged || viewportChanged || syntaxTree(startState) !== syntaxTree(state)) {
        this.decorations = findCodeLines(view)
      }
    }
  },
  { decorations: (plugin) => plugin.decorations },
)

/** Styles of caret, selection and placeholder for all Markdown editors. */
export const baseTheme = EditorView.theme({
  '&': { height: '100%', color: 'var(--pm-text)', backgroundColor: 'transparent' },
  '&.cm-focused': { outline: 'none' },
  '.cm-content': { caretColor: 'var(--color-accent-primary)' },
  '.cm-cursor, .cm-dropCursor': { borderLeft: '2px solid var(--color-accent-primary)', marginLeft: '-1px' },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    backgroundColor: 'var(--pm-selection)',
  },
  '.cm-placeholder': { color: 'var(--pm-placeholder)', fontStyle: 'italic' },
})

export const markdownHighlighting: Extension = [
  syntaxHighlighting(proseHighlighting),
  syntaxHighlighting(codeHighlighting),
]

/**
 * The note's font sizes, spacing and code lines are added only here, not in the separately
 * exported parts.
 */
export const appearance: Extension = [baseTheme, noteTheme, markdownHighlighting, codeLines]

/** Sets the dark mode of the editor component's own elements. Other colors are design tokens. */
export const themeFor = (isDark: boolean) => EditorView.darkTheme.of(isDark)

/**
 * Looks at the viewport only, so that the cost doesn't grow with the length of the note.
 */
function findCodeLines({ state, viewport }: EditorView): DecorationSet {
  const lines: Range<Decoration>[] = []
  syntaxTree(state).iterate({
    from: viewport.from,
    to: viewport.to,
    enter({ name, from, to }) {
      // Returning `false` skips the children. Paragraphs and tables can't contain fences, but
      // lists and quotes can, so those are searched.
      if (name !== 'FencedCode') return name !== 'Paragraph' && name !== 'Table'
      // Clipped to the viewport, since a fence can be much longer. A fence from 0 to 9 with the
      // single code line `a` has lines starting at 0, 4 and 6; the next position, 10, ends the
      // loop.
      for (let position = Math.max(from, viewport.from); position <= Math.min(to, viewport.to); ) {
        const line = state.doc.lineAt(position)
        lines.push(codeLine.range(line.from))
        position = line.to + 1
      }
      // The whole fence is done, so its inner nodes aren't visited.
      return false
    },
  })
  return Decoration.set(lines, true)
}
