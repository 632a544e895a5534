/*
 * Runs the editor command that matches a requested format on a CodeMirror view, then asks for
 * focus. A mark takes precedence over a block type, so one request never changes both.
 */
import type { EditorView } from '@codemirror/view'
import type { FormatAction } from '@/shell/shortcuts'
import {
  focusLater,
  type MarkdownCommand,
  removeHeadingPrefix,
  setHeadingPrefix,
  toggleBold,
  toggleInlineCode,
  toggleItalic,
  toggleStrikethrough,
  toggleUnderline,
} from '../commands/formatting'

const marks: Record<NonNullable<FormatAction['mark']>, MarkdownCommand> = {
  bold: toggleBold,
  italic: toggleItalic,
  underline: toggleUnderline,
  strike: toggleStrikethrough,
  code: toggleInlineCode,
}

/** What "sorna:format" asks for, done to the source. */
export function applyFormat(view: EditorView, { mark, node, level }: FormatAction): void {
  // A heading without a level matches no branch and leaves the text unchanged.
  if (mark) marks[mark]?.(view)
  else if (node === 'heading' && level) setHeadingPrefix(level)(view)
  else if (node === 'paragraph') removeHeadingPrefix(view)
  focusLater(view)
}
