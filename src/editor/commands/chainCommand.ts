import type { ChainedCommands } from '@tiptap/core'
import type { EditorSession } from '../editorSession'

/** What a button or an entry does: framework commands on the selection. */
export function chainCommand(commands: (chain: ChainedCommands) => ChainedCommands): (session: EditorSession) => void {
  return ({ editor }) => {
    if (editor) commands(editor.chain().focus()).run()
  }
}
