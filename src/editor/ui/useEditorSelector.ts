import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { useCallback, useSyncExternalStore } from 'react'
import { createListeners } from '@/lib/listeners'
import { useRichTextEditor } from '../editorContext'

/** In ms: minimum time between updates during continuous typing, when the state of buttons rarely changes. */
const askEvery = 300
const known = new WeakMap<Editor, ReturnType<typeof createListeners>>()

/**
 * Returns a primitive value computed from the editor state after every change. The component renders again only when
 * the value changes. Without `ask`, it doesn't subscribe.
 */
export function useEditorSelector<T extends string | number | boolean | null>(ask: (editor: Editor) => T): T
export function useEditorSelector<T extends boolean>(ask: ((editor: Editor) => T) | undefined): T | undefined
export function useEditorSelector<T>(ask: ((editor: Editor) => T) | undefined): T | undefined {
  const { editor } = useRichTextEditor()
  const isAsked = ask !== undefined
  const subscribe = useCallback(
    (listener: () => void) => (isAsked ? changesOf(editor).add(listener) : nothing),
    [editor, isAsked],
  )

  return useSyncExternalStore(subscribe, () => ask?.(editor))
}

const nothing = () => {}

/** One shared transaction listener for all components of an editor. */
function changesOf(editor: Editor): ReturnType<typeof createListeners> {
  const before = known.get(editor)
  if (before) return before
  const listeners = createListeners()
  known.set(editor, listeners)
  let isBehind = false
  let timer: ReturnType<typeof setTimeout> | undefined
  function tell(): void {
    isBehind = false
    if (!editor.isDestroyed) listeners.tell()
  }
  editor.on('transaction', ({ transaction }) => {
    const isTyped = isTypedOn(transaction)
    if (isTyped && timer !== undefined) {
      isBehind = true
      return
    }
    tell()
    if (!isTyped) return
    timer = setTimeout(() => {
      timer = undefined
      if (isBehind) tell()
    }, askEvery)
  })
  return listeners
}

/** true if the transaction only adds text to a line that isn't empty. */
function isTypedOn({ steps: [step, another], selection: { $from, empty }, storedMarksSet }: Transaction): boolean {
  if (another || storedMarksSet || !empty || !(step instanceof ReplaceStep) || step.from !== step.to) return false
  const { content, openStart } = step.slice
  return openStart === 0 && content.childCount === 1 && !!content.firstChild?.isText && $from.parent.childCount > 0
}

/**
 * The innermost block of a type that contains the whole selection. Tiptap's own search iterates over the document up to
 * the caret, which is too slow for every button at every key.
 */
export function findBlockAround({ $from, to }: Selection, type: string): Node | null {
  for (let depth = $from.sharedDepth(to); depth > 0; depth -= 1) {
    if ($from.node(depth).type.name === type) return $from.node(depth)
  }
  return null
}

/** Whether the selection is inside a matching block, or contains only matching blocks. */
export function isBlockActive({ $from, $to, to, empty }: Selection, isWanted: (block: Node) => boolean): boolean {
  const shared = $from.sharedDepth(to)
  for (let depth = shared; depth > 0; depth -= 1) if (isWanted($from.node(depth))) return true
  if (empty) return false
  return $from.node(shared).children.slice($from.index(shared), $to.indexAfter(shared)).every(isWanted)
}
