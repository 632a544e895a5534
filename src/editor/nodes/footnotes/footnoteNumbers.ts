import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { AttrStep } from '@tiptap/pm/transform'
import { useSyncExternalStore } from 'react'
import { nodesNear } from '../../nodesNear'

type Numbers = ReadonlyMap<string, number>

const key = new PluginKey<Numbers>('footnoteNumbers')

/** Numbers the footnotes. Recalculated only when a reference is added, removed or moved, not at every key. */
export function footnoteNumbers(): Plugin<Numbers> {
  return new Plugin({
    key,
    state: {
      init: (_config, state) => countReferences(state.doc),
      apply: (transaction, numbers) => (touchesReference(transaction) ? countReferences(transaction.doc) : numbers),
    },
  })
}

export const footnoteNumberOf = (state: EditorState, identifier: string) => key.getState(state)?.get(identifier) ?? 0

/** 0: no reference uses the identifier. */
export function useFootnoteNumber(editor: Editor, identifier: string): number {
  return useSyncExternalStore(follow(editor), () => footnoteNumberOf(editor.state, identifier))
}

export function useFootnoteNumbers(editor: Editor): Numbers | undefined {
  return useSyncExternalStore(follow(editor), () => key.getState(editor.state))
}

function follow(editor: Editor) {
  return (listener: () => void) => {
    editor.on('transaction', listener)
    return () => void editor.off('transaction', listener)
  }
}

function countReferences(document: Node): Numbers {
  const numbers = new Map<string, number>()
  document.descendants((node) => {
    const { identifier } = node.attrs
    if (isReference(node) && identifier && !numbers.has(identifier)) numbers.set(identifier, numbers.size + 1)
  })
  return numbers
}

function touchesReference(transaction: Transaction): boolean {
  return transaction.steps.some((step, index) => {
    // The step map of an attribute change is empty.
    if (step instanceof AttrStep) return step.attr === 'identifier'
    const before = transaction.docs[index]
    const after = transaction.docs[index + 1] ?? transaction.doc
    let isFound = false
    transaction.mapping.maps[index]?.forEach((oldStart, oldEnd, newStart, newEnd) => {
      isFound ||= !!(before && holdsReference(before, oldStart, oldEnd)) || holdsReference(after, newStart, newEnd)
    })
    return isFound
  })
}

function holdsReference(document: Node, from: number, to: number): boolean {
  let isFound = false
  nodesNear(document, from, to, (node) => {
    isFound ||= isReference(node)
    return !isFound
  })
  return isFound
}

const isReference = (node: Node) => node.type.name === 'footnoteReference'
