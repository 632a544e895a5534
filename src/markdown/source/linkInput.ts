import {
  EditorState,
  type Extension,
  Prec,
  StateField,
  type Text,
  type Transaction,
  type TransactionSpec,
} from '@codemirror/state'
import { type Command, EditorView, keymap } from '@codemirror/view'
import { afterComposition } from '@/lib/afterComposition'

/* Where the caret goes when a link is written, so that one can write on. */

const maxAddressLength = 2048
const linkedAddress = /(?:\]\(|<)[a-z][a-z\d+.-]*:\S*$/i
const doubledScheme = /(?:\]\(|<)(https:\/\/)(?:https?:\/\/|mailto:|tel:|sms:|note:)\S*$/i

/**
 * An address pasted over selected text links it: the caret goes behind the link, because typing would otherwise replace
 * the text. CodeMirror sets a selection after all other pastes.
 */
const caretBehindLink = EditorState.transactionFilter.of((transaction) => {
  const { changes, startState, selection } = transaction
  if (!transaction.isUserEvent('input.paste') || selection) return transaction
  return [transaction, { selection: { anchor: changes.mapPos(startState.selection.main.to, 1) }, sequential: true }]
})

/** A complete address, typed or pasted behind the `https://` of a new link, replaces it. */
const singleScheme = EditorState.transactionFilter.of((transaction) => {
  const isWritten = transaction.isUserEvent('input.type') || transaction.isUserEvent('input.paste')
  if (!isWritten || transaction.isUserEvent('input.type.compose')) return transaction
  const { head } = transaction.newSelection.main
  const lineStart = transaction.newDoc.lineAt(head).from
  const before = transaction.newDoc.sliceString(Math.max(lineStart, head - maxAddressLength), head)
  const match = doubledScheme.exec(before)
  if (!match) return transaction
  const from = head - before.length + before.indexOf('https://', match.index)
  return [transaction, { changes: { from, to: from + 'https://'.length }, sequential: true }]
})

/** User event of a command that inserts a link and places the caret at the end of its `https://`. */
export const newLinkEvent = 'input.insert.link'

interface Address {
  from: number
  to: number
}

/** The address of a link that a command has just inserted, until the caret leaves it or the link is broken. */
const newAddress = StateField.define<Address | null>({ create: () => null, update: mapNewAddress })

function mapNewAddress(address: Address | null, transaction: Transaction): Address | null {
  const { changes, newDoc, newSelection } = transaction
  const { head } = newSelection.main
  if (transaction.isUserEvent(newLinkEvent)) return { from: head - 'https://'.length, to: head }
  if (!address) return null
  const from = changes.mapPos(address.from, -1)
  const to = changes.mapPos(address.to, 1)
  const isClosed = /[)>]/.test(newDoc.sliceString(to, to + 1))
  return isClosed && from <= head && head <= to ? { from, to } : null
}

export const isInNewAddress = (state: EditorState) => !!state.field(newAddress, false)

/** The end of a typed address, with the punctuation behind it. Chinese text follows an address without a space. */
const typedTextStart =
  /[.,;:!?]*[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u2014-\u2026\u3000-\u303f\uff00-\uffef]/u

/** Moves text from the end of an address behind the link, and the caret behind that text. */
function leaveAddress(doc: Text, { from, to }: Address, textStart: RegExp): TransactionSpec | null {
  const address = doc.sliceString(from, to)
  const length = address.search(textStart)
  if (length === -1) return null
  const changes = [
    { from: from + length, to },
    { from: to + 1, insert: address.slice(length) },
  ]
  return { changes, selection: { anchor: to + 1 }, scrollIntoView: true }
}

/** A pasted address completes a new link. While an address is typed, the first character of other text does. */
const leaveNewLink = EditorState.transactionFilter.of((transaction) => {
  const address = transaction.docChanged && mapNewAddress(transaction.startState.field(newAddress), transaction)
  const isPasted = transaction.isUserEvent('input.paste')
  const isTyped = transaction.isUserEvent('input.type') && !transaction.isUserEvent('input.type.compose')
  if (!address || !(isPasted || isTyped)) return transaction
  const spec = leaveAddress(transaction.newDoc, address, isPasted ? /\s|$/ : typedTextStart)
  return spec ? [transaction, { ...spec, sequential: true }] : transaction
})

/** The same for an input method. */
const leaveNewLinkAfterComposition = EditorView.updateListener.of(({ view, transactions }) => {
  const findText = () => {
    const address = view.state.field(newAddress)
    return address && leaveAddress(view.state.doc, address, typedTextStart)
  }
  if (!transactions.some((one) => one.isUserEvent('input.type.compose')) || !findText()) return
  const moveText = () => {
    const spec = findText()
    if (spec) view.dispatch(spec)
  }
  setTimeout(() => afterComposition(view, moveText))
})

/** Enter at the end of an address moves behind the link instead of breaking it. */
const leaveLink: Command = ({ state, dispatch }) => {
  const { head, empty } = state.selection.main
  const before = state.sliceDoc(Math.max(state.doc.lineAt(head).from, head - maxAddressLength), head)
  const address = linkedAddress.exec(before)?.[0]
  const isAtEnd = address !== undefined && state.sliceDoc(head, head + 1) === (address.startsWith('<') ? '>' : ')')
  if (!empty || !isAtEnd || state.selection.ranges.length > 1) return false
  dispatch(state.update({ selection: { anchor: head + 1 }, scrollIntoView: true }))
  return true
}

export const linkInput: Extension = [
  newAddress,
  EditorView.clipboardInputFilter.of((text, state) => (isInNewAddress(state) ? text.trim() : text)),
  caretBehindLink,
  leaveNewLink,
  leaveNewLinkAfterComposition,
  singleScheme,
  Prec.high(keymap.of([{ key: 'Enter', run: leaveLink }])),
]
