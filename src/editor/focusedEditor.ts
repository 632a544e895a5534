import type { EditorView as SourceView } from '@codemirror/view'
import type { EditorView as RichTextView } from '@tiptap/pm/view'
import { createListeners } from '@/lib/listeners'
import type { TitleHandle } from '@/ui/TitleField'

/*
 * The editors on the page, and what others may know of them. Of several, the one focused last answers commands that name
 * none, such as "sorna:format".
 */

export type MountedEditor = {
  /** The element that holds the text. */
  readonly root: HTMLElement
  /** The field above it. */
  readonly title?: TitleHandle
  /** The note on screen by now. */
  readonly noteId: string
} & (
  | { readonly kind: 'tiptap'; readonly view: RichTextView; putCaret(position: number): void }
  | {
      readonly kind: 'markdown'
      readonly view: SourceView
      /** What the text looks like, where that is shown beside the source or in its place. */
      readonly preview?: HTMLElement | null
    }
)

let last: object | null = null
const mounted = new Map<object, MountedEditor>()
const listeners = createListeners()

/** Call it when the editor is there; the function returned takes it away again. */
export function registerEditor(editor: object, known: MountedEditor): () => void {
  mounted.set(editor, known)
  notifyEditorChanged()
  return () => {
    mounted.delete(editor)
    if (last === editor) last = null
    notifyEditorChanged()
  }
}

export function markEditorFocused(editor: object): void {
  last = editor
}

/** Before anybody has focused an editor, a single one still knows that it is meant. */
export function isEditCommandTarget(editor: object): boolean {
  return last ? last === editor : mounted.size === 1 && mounted.has(editor)
}

/** For what changes no text: before anybody has focused one, the first editor answers. */
export const isSearchCommandTarget = (editor: object) => (last ?? mounted.keys().next().value) === editor

export const findMountedEditor = (editor: object) => mounted.get(editor)

/** The one focused last, if it is still there. */
export const lastFocusedEditor = () => (last ? mounted.get(last) : undefined)

export const mountedEditors = () => [...mounted.values()]

/** Hears of editors that come and go, and of each change of a text: at every key, so it must be quick. */
export const subscribeEditors = listeners.add

/** Each editor calls it when its text is another one. */
export function notifyEditorChanged(): void {
  listeners.tell()
}
