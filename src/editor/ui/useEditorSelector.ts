import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { useCallback, useSyncExternalStore } from 'react'
import { createListeners } from '@/lib/listeners'
import { useRichTextEditor } from '../editorContext'

/** In ms: minimum time between updates during continuous typing, when the state of buttons rarely changes. */
const typingUpdateInterval = 300
const listenersByEditor = new WeakMap<Editor, ReturnType<typeof createListeners>>()

/** Returns a primitive value computed after every change. Without `select`, the component doesn't subscribe. */
export function useEditorSelector<T extends string | number | boolean | null>(select: (editor: Editor) => T): T
export function useEditorSelector<T extends boolean>(select: ((editor: Editor) => T) | undefined): T | undefined
export function useEditorSelector<T>(select: ((editor: Editor) => T) | undefined): T | undefined {
  const { editor } = useRichTextEditor()
  const isEnabled = select !== undefined
  const subscribe = useCallback(
    (listener: () => void) => (isEnabled ? getChangeListeners(editor).add(listener) : noop),
    [editor, isEnabled],
  )

  return useSyncExternalStore(subscribe, () => select?.(editor))
}

const noop = () => {}

/** One shared transaction listener for all components of an editor. */
function getChangeListeners(editor: Editor): ReturnType<typeof createListeners> {
  const existing = listenersByEditor.get(editor)
  if (existing) return existing
  const listeners = createListeners()
  listenersByEditor.set(editor, listeners)
  let hasPendingUpdate = false
  let timer: ReturnType<typeof setTimeout> | undefined
  function notify(): void {
    hasPendingUpdate = false
    if (!editor.isDestroyed) listeners.notify()
  }
  editor.on('transaction', ({ transaction }) => {
    const isTyping = insertsText(transaction)
    if (isTyping && timer !== undefined) {
      hasPendingUpdate = true
      return
    }
    notify()
    if (!isTyping) return
    timer = setTimeout(() => {
      timer = undefined
      if (hasPendingUpdate) notify()
    }, typingUpdateInterval)
  })
  return listeners
}

/** Whether the transaction only inserts text, as typing does. */
function insertsText({ steps: [step, secondStep], selection: { $from, empty }, storedMarksSet }: Transaction): boolean {
  if (secondStep || storedMarksSet || !empty || !(step instanceof ReplaceStep) || step.from !== step.to) return false
  const { content, openStart } = step.slice
  return openStart === 0 && content.childCount === 1 && !!content.firstChild?.isText && $from.parent.childCount > 0
}

/**
 * The innermost block of a type that contains the whole selection. Tiptap's own search iterates over the document up to
 * the caret, which is too slow for every button at every keystroke.
 */
export function findBlockAround({ $from, to }: Selection, type: string): Node | null {
  for (let depth = $from.sharedDepth(to); depth > 0; depth -= 1) {
    if ($from.node(depth).type.name === type) return $from.node(depth)
  }
  return null
}

/** Whether the selection is inside a matching block, or contains only matching blocks. */
export function isBlockActive({ $from, $to, to, empty }: Selection, matches: (block: Node) => boolean): boolean {
  const shared = $from.sharedDepth(to)
  for (let depth = shared; depth > 0; depth -= 1) if (matches($from.node(depth))) return true
  if (empty) return false
  return $from.node(shared).children.slice($from.index(shared), $to.indexAfter(shared)).every(matches)
}
