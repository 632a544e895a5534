import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { tags } from '@lezer/highlight'

const code = { fontFamily: 'var(--mono-font-family)', fontSize: '0.92em' }

const highlighting = HighlightStyle.define([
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
  { tag: tags.monospace, ...code },
  { tag: tags.quote, fontStyle: 'italic', color: 'var(--color-text-secondary)' },
  { tag: [tags.processingInstruction, tags.labelName, tags.contentSeparator], color: 'var(--color-text-tertiary)' },
  // Fenced code in the languages it names.
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], color: 'var(--syntax-word)', ...code },
  { tag: [tags.string, tags.regexp, tags.inserted], color: 'var(--syntax-text)' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], color: 'var(--syntax-number)' },
  { tag: [tags.typeName, tags.className, tags.tagName, tags.propertyName], color: 'var(--syntax-name)' },
  { tag: [tags.comment, tags.meta, tags.deleted], color: 'var(--syntax-note)' },
])

const theme = EditorView.theme({
  '&': { height: '100%', fontSize: '15px', color: 'var(--pm-text)', backgroundColor: 'transparent' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--editor-font-family)', lineHeight: '1.7', overflow: 'visible' },
  '.cm-content': { padding: '0 0 40vh', caretColor: 'var(--color-accent-primary)' },
  '.cm-line': { padding: '0' },
  '.cm-cursor, .cm-dropCursor': { borderLeft: '2px solid var(--color-accent-primary)', marginLeft: '-1px' },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    backgroundColor: 'var(--pm-selection)',
  },
  '.cm-placeholder': { color: 'var(--pm-placeholder)', fontStyle: 'italic' },
})

export const appearance: Extension = [theme, syntaxHighlighting(highlighting)]

/** Colours are tokens and change by themselves; this is for what the editor component draws on its own. */
export function themeFor(dark: boolean): Extension {
  return EditorView.darkTheme.of(dark)
}
