import type { ChainedCommands } from '@tiptap/core'
import type { EditorSession } from '../editorSession'

/** Creates the action of a button or menu entry from Tiptap commands on the selection. */
export function chainCommand(commands: (chain: ChainedCommands) => ChainedCommands): (session: EditorSession) => void {
  return ({ editor }) => {
    if (editor) commands(editor.chain().focus()).run()
  }
}
