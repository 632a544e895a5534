/*
 * Footnote numbers are derived from the order of the references and kept as plugin state, never in
 * the document. Each transaction either passes the existing map on or replaces it with a new one.
 * The hooks subscribe to transactions and read that state, so a component renders again only if
 * its number, or the map, has changed.
 */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { AttrStep } from '@tiptap/pm/transform'
import { useSyncExternalStore } from 'react'
import { visitNodesBetween } from '../../visitNodesBetween'

type FootnoteNumbers = ReadonlyMap<string, number>

const key = new PluginKey<FootnoteNumbers>('footnoteNumbers')

/** Numbers the footnotes. Recalculated only when a reference is added, removed or moved, not at every key. */
export function footnoteNumbers(): Plugin<FootnoteNumbers> {
  return new Plugin({
    key,
    state: {
      init: (_config, state) => numberFootnotes(state.doc),
      // Returning the same map matters: useSyncExternalStore compares by identity, so a new map at
      // each key would render all its readers again.
      apply: (transaction, numbers) => (touchesReference(transaction) ? numberFootnotes(transaction.doc) : numbers),
    },
  })
}

export const footnoteNumberOf = (state: EditorState, identifier: string) => key.getState(state)?.get(identifier) ?? 0

/** 0: no reference uses the identifier. */
export function useFootnoteNumber(editor: Editor, identifier: string): number {
  return useSyncExternalStore(subscribeToTransactions(editor), () => footnoteNumberOf(editor.state, identifier))
}

export function useFootnoteNumbers(editor: Editor): FootnoteNumbers | undefined {
  return useSyncExternalStore(subscribeToTransactions(editor), () => key.getState(editor.state))
}

function subscribeToTransactions(editor: Editor) {
  return (listener: () => void) => {
    editor.on('transaction', listener)
    return () => void editor.off('transaction', listener)
  }
}

/**
 * Repeated references share the number of the first one: the order b, a, b gives b = 1 and a = 2.
 * References without an identifier take no number.
 */
function numberFootnotes(document: Node): FootnoteNumbers {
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
    // The document before a step is at its index and the one after it at the next index. The last
    // step has no next entry, so the final document is used.
    const before = transaction.docs[index]
    const after = transaction.docs[index + 1] ?? transaction.doc
    let isFound = false
    transaction.mapping.maps[index]?.forEach((oldStart, oldEnd, newStart, newEnd) => {
      // A deleted reference is found only in the old range and an inserted one only in the new
      // range, so both are searched.
      isFound ||= !!(before && hasReference(before, oldStart, oldEnd)) || hasReference(after, newStart, newEnd)
    })
    return isFound
  })
}

function hasReference(document: Node, from: number, to: number): boolean {
  let isFound = false
  visitNodesBetween(document, from, to, (node) => {
    isFound ||= isReference(node)
    return !isFound
  })
  return isFound
}

const isReference = (node: Node) => node.type.name === 'footnoteReference'
