import type { EditorView as SourceView } from '@codemirror/view'
import type { EditorView as RichTextView } from '@tiptap/pm/view'
import { createListeners } from '@/lib/listeners'
import type { TitleHandle } from '@/ui/TitleField'

/* Registry of the mounted editors. Commands without a target, such as "sorna:format", go to the last focused one. */

export type MountedEditor = {
  readonly root: HTMLElement
  readonly title?: TitleHandle
  readonly noteId: string
} & (
  | { readonly kind: 'tiptap'; readonly view: RichTextView; putCaret(position: number): void }
  | {
      readonly kind: 'markdown'
      readonly view: SourceView
      /** The rendered preview, if it is shown beside the source or instead of it. */
      readonly preview?: HTMLElement | null
    }
)

let lastFocused: object | null = null
const mounted = new Map<object, MountedEditor>()
const listeners = createListeners()

export function registerEditor(editor: object, mountedEditor: MountedEditor): () => void {
  mounted.set(editor, mountedEditor)
  notifyEditorChanged()
  return () => {
    mounted.delete(editor)
    if (lastFocused === editor) lastFocused = null
    notifyEditorChanged()
  }
}

export function markEditorFocused(editor: object): void {
  lastFocused = editor
}

/** true for the editor focused last. If none was focused yet, a single mounted editor is the target. */
export function isEditCommandTarget(editor: object): boolean {
  return lastFocused ? lastFocused === editor : mounted.size === 1 && mounted.has(editor)
}

/** The same for opening the search, but if none was focused yet, the first of several editors is the target. */
export const isSearchCommandTarget = (editor: object) => (lastFocused ?? mounted.keys().next().value) === editor

export const findMountedEditor = (editor: object) => mounted.get(editor)

export const getLastFocusedEditor = () => (lastFocused ? mounted.get(lastFocused) : undefined)

export const getMountedEditors = () => [...mounted.values()]

/** Called when editors mount or unmount and after each change of a text. Listeners run on every key: keep them fast. */
export const subscribeEditors = listeners.add

/** Call after each change of the text that an editor shows. */
export function notifyEditorChanged(): void {
  listeners.notify()
}
