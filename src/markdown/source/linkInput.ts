import { EditorState, type Extension, Prec } from '@codemirror/state'
import { type Command, keymap } from '@codemirror/view'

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
  caretBehindLink,
  singleScheme,
  Prec.high(keymap.of([{ key: 'Enter', run: leaveLink }])),
]
