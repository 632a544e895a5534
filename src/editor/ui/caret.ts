import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Selection } from '@tiptap/pm/state'
import { useCallback, useSyncExternalStore } from 'react'
import { useRichTextEditor } from '../editorContext'

/**
 * What something on screen needs to know about the caret: one plain value, asked for after every change. The component
 * is drawn again only when it differs; without a question it doesn't listen at all.
 */
export function useCaret<T extends string | number | boolean | null>(ask: (editor: Editor) => T): T
export function useCaret<T extends boolean>(ask: ((editor: Editor) => T) | undefined): T | undefined
export function useCaret<T>(ask: ((editor: Editor) => T) | undefined): T | undefined {
  const { editor } = useRichTextEditor()
  const isAsked = ask !== undefined
  const subscribe = useCallback(
    (listener: () => void) => {
      if (!isAsked) return nothing
      editor.on('transaction', listener)
      return () => void editor.off('transaction', listener)
    },
    [editor, isAsked],
  )
  return useSyncExternalStore(subscribe, () => ask?.(editor))
}

const nothing = () => {}

/**
 * The innermost block of a type around the whole selection. The framework's own search walks the document up to the
 * caret, which is too slow for every button at every key.
 */
export function findBlockAround({ $from, to }: Selection, type: string): Node | null {
  for (let depth = $from.sharedDepth(to); depth > 0; depth -= 1) {
    if ($from.node(depth).type.name === type) return $from.node(depth)
  }
  return null
}

/** Whether the selection stands in such a block, or covers nothing else. */
export function isBlockActive({ $from, $to, to, empty }: Selection, isWanted: (block: Node) => boolean): boolean {
  const shared = $from.sharedDepth(to)
  for (let depth = shared; depth > 0; depth -= 1) if (isWanted($from.node(depth))) return true
  if (empty) return false
  return $from.node(shared).children.slice($from.index(shared), $to.indexAfter(shared)).every(isWanted)
}
