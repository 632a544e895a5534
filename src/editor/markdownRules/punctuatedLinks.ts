/*
 * Adds link marks to addresses and leaves the text itself unchanged. Pasted text goes through a
 * paste rule that uses `findMissedUrls`. Typed text is handled after the transaction: the plugin
 * finds the change that ends at the caret, takes the word before it and looks for one address in
 * that word. Both ways cut the address with `cutAtChinesePunctuation` and accept only allowed
 * addresses.
 */
import { combineTransactionSteps, Extension, getChangedRanges, markPasteRule } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { type EditorState, Plugin, PluginKey } from '@tiptap/pm/state'
import { find, tokenize } from 'linkifyjs'
import { findUrlEnd, isAllowedLinkHref } from '@/content/linkUrls'

/** Characters allowed directly before an address. Chinese text has no spaces around it. */
const allowedBefore =
  /^[("'“‘«「『（《[{]*$|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}，。、；：！？（「『《【“‘…]$/u
/**
 * Closing ASCII punctuation must reach the end of the word, but for wide punctuation the first
 * character is enough: `（官网）` may follow an address with its text. Nothing at all may follow too.
 */
const allowedAfter = /^(?:[.,;:!?)"'’»\]}]*$|[。，、；：！？…（）「」『』《》【】“”])/

/**
 * Links web addresses, pasted or followed by a typed space or new line, that Tiptap's own rule ignores: in quotation
 * marks, next to punctuation, or directly followed by Chinese text.
 */
export const punctuatedLinks = Extension.create({
  name: 'punctuatedLinks',

  addPasteRules() {
    const { link } = this.editor.schema.marks
    return link ? [markPasteRule({ find: findMissedUrls, type: link, getAttributes: ({ data }) => data ?? null })] : []
  },

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('punctuatedLinks'),
        appendTransaction(transactions, before, state) {
          if (!isCaretAfterSpace(state) || !transactions.some(({ docChanged }) => docChanged)) return null
          // Without the history check, undoing the link could add it again at once. Title updates
          // set `preventAutolink` as well.
          const isAutolinkPrevented = transactions.some(
            (transaction) => transaction.getMeta('preventAutolink') || isHistoryTransaction(transaction),
          )
          if (isAutolinkPrevented) return null
          // The steps are combined so that the changed ranges refer to the final document, even
          // after several transactions. A change that doesn't end at the caret isn't the typed
          // space.
          const changed = getChangedRanges(combineTransactionSteps(before.doc, [...transactions]))
          const end = changed.map(({ newRange }) => newRange).find(({ to }) => to === state.selection.from)
          const word = end && findTypedWord(state, end.from)
          const address = word && findAddress(word.text)
          const { link } = state.schema.marks
          if (!address || !link) return null
          const [from, to] = [word.from + address.start, word.from + address.end]
          // A link that is already there, even on part of the address, keeps its own target.
          if (state.doc.rangeHasMark(from, to, link) || hasCode(state, from, to)) return null
          return state.tr.addMark(from, to, link.create({ href: address.href }))
        },
      }),
    ]
  },
})

/** Fast check that runs for every key press: only white space completes a word. */
function isCaretAfterSpace({ selection: { $from, empty } }: EditorState): boolean {
  // Offset 0 covers a new line, where no text precedes the caret.
  return empty && ($from.parentOffset === 0 || /\s$/.test($from.nodeBefore?.text ?? ''))
}

/** The word before the space or new line that was just typed. */
function findTypedWord({ doc, selection }: EditorState, changedFrom: number): { text: string; from: number } | null {
  const { $from: caret } = selection
  const changed = doc.resolve(changedFrom)
  // After Enter the change starts in the old block while the caret is in the new one, so the word
  // is read from the old block.
  const isNewLine = !changed.sameParent(caret)
  const { parent, parentOffset } = isNewLine ? changed : caret
  if (!parent.isTextblock || parent.type.spec.code) return null
  const text = parent.textBetween(0, parentOffset, undefined, ' ')
  const content = text.trimEnd()
  const start = content.search(/\S+$/)
  const blockStart = isNewLine ? changed.start() : caret.start()
  return start === -1 ? null : { text: content.slice(start), from: blockStart + start }
}

/**
 * Offsets are relative to the word. A word with two addresses is left alone.
 */
function findAddress(word: string): { href: string; start: number; end: number } | null {
  const tokens = tokenize(word).map((token) => token.toObject('http'))
  const [address, ...others] = tokens.filter(({ isLink }) => isLink)
  if (!address || others.length > 0 || !isAllowedLinkHref(address.href)) return null
  const { start } = address
  const { text, href } = cutAtChinesePunctuation(address)
  const end = start + text.length
  return allowedBefore.test(word.slice(0, start)) && allowedAfter.test(word.slice(end)) ? { href, start, end } : null
}

interface Address {
  value: string
  href: string
}

function cutAtChinesePunctuation({ value, href }: Address): { text: string; href: string } {
  const text = value.slice(0, findUrlEnd(value))
  return { text, href: href.slice(0, href.length - value.length + text.length) }
}

/** Addresses in pasted text that Tiptap ignores because Chinese text follows without a space. */
function findMissedUrls(text: string): { text: string; index: number; data: { href: string } }[] {
  return find(text, { defaultProtocol: 'http' }).flatMap((address) => {
    const { text, href } = cutAtChinesePunctuation(address)
    // An address that needs no cut is left to Tiptap's own paste handling.
    const isMissed = text !== address.value && address.isLink && isAllowedLinkHref(href)
    return isMissed ? [{ text, index: address.start, data: { href } }] : []
  })
}

function hasCode({ doc, schema }: EditorState, from: number, to: number): boolean {
  return !!schema.marks.code && doc.rangeHasMark(from, to, schema.marks.code)
}
