/** Of several editors on the page, the one focused last answers commands that name none, such as "sorna:format". */

let last: object | null = null
const mounted = new Set<object>()

/** Call it when the editor is there; the function returned takes it away again. */
export function joinEditors(editor: object): () => void {
  mounted.add(editor)
  return () => {
    mounted.delete(editor)
    if (last === editor) last = null
  }
}

export function markEditorFocused(editor: object): void {
  last = editor
}

/** Before anybody has focused an editor, a single one still knows that it is meant. */
export function isEditorAddressed(editor: object): boolean {
  return last ? last === editor : mounted.size === 1 && mounted.has(editor)
}

/** For what changes no text: before anybody has focused one, the first editor answers. */
export function isEditorAsked(editor: object): boolean {
  return (last ?? mounted.values().next().value) === editor
}
