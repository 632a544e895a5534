/*
 * Sends each character to the editor's input handlers first and inserts it directly if none takes
 * it; a line break becomes the Enter shortcut.
 */
import type { Editor } from '@tiptap/core'

/** For tests: types text like a user, with input rules. */
export function typeText(editor: Editor, text: string): void {
  for (const character of text) {
    if (character === '\n') {
      editor.commands.keyboardShortcut('Enter')
      continue
    }
    // Read anew for each character, since the previous one moved the caret.
    const { from, to } = editor.state.selection
    const insert = () => editor.state.tr.insertText(character, from, to)
    const { view } = editor
    if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, character, insert))) {
      view.dispatch(insert())
    }
  }
}
