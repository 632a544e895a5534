/*
 * Assembles the CodeMirror extensions for showing a large text as source. Line numbers,
 * active-line highlighting and both themes apply in every mode, while wrapping, Markdown syntax
 * and its colors depend on the mode. The list is built from the mode alone and keeps no state.
 */
import type { Extension } from '@codemirror/state'
import { EditorView, highlightActiveLine, highlightActiveLineGutter, lineNumbers } from '@codemirror/view'
import type { EditorRuntimeMode } from '@/content/runtime'
import { baseTheme, markdownHighlighting } from '../source/appearance'
import { markdownSyntax } from '../source/createView'

const theme = EditorView.theme({
  '&': { fontSize: '14px' },
  '@media (max-width: 767.98px)': { '.cm-scroller': { fontSize: '16px' } },
  '.cm-scroller': { fontFamily: 'var(--mono-font-family)', lineHeight: '1.65' },
  '.cm-content': { padding: '8px 0 30vh' },
  '.cm-line': { padding: '0 24px 0 10px' },
  '.cm-gutters': { backgroundColor: 'var(--color-bg)', color: 'var(--color-text-quaternary)', border: 'none' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '44px', padding: '0 8px 0 12px', fontSize: '12px' },
  '.cm-activeLine, .cm-activeLineGutter': {
    backgroundColor: 'color-mix(in srgb, var(--color-accent-primary) 5%, transparent)',
  },
})

/** Extensions for large texts. The largest ones have no syntax colors and no line wrapping. */
export function largeTextExtensions(mode: EditorRuntimeMode): Extension {
  // In 'lightweight-edit' mode the last entry is an empty array, which CodeMirror accepts as no
  // extension, so nothing takes the place of wrapping and syntax.
  return [
    lineNumbers(),
    highlightActiveLine(),
    highlightActiveLineGutter(),
    EditorView.contentAttributes.of({ autocapitalize: 'off', autocorrect: 'off' }),
    baseTheme,
    theme,
    mode === 'lightweight-edit' ? [] : [EditorView.lineWrapping, markdownSyntax, markdownHighlighting],
  ]
}
