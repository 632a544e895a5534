/*
 * Finds quotes whose first paragraph starts with a callout marker and styles them through a plugin
 * that keeps a decoration set in its state. The set is built once for the whole document; later
 * transactions map it and recompute only the top-level blocks they touched. When the view asks for
 * decorations, one more is added for the line being edited, without being stored. Title editing is
 * left to a second plugin registered after it.
 */
import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { parseCalloutHeader } from '@/content/callouts'
import { calloutTitles } from './calloutTitles'
import './callouts.css'

const key = new PluginKey<DecorationSet>('callouts')

/** Shows quotes that start with a marker as callouts. Uses decorations only; the document isn't changed. */
export const callouts = Extension.create({
  name: 'callouts',

  addProseMirrorPlugins() {
    return [
      new Plugin<DecorationSet>({
        key,
        state: {
          init: (_config, { doc }) => DecorationSet.create(doc, decorateCallouts(doc, 0, doc.content.size)),
          apply: (transaction, decorations) =>
            transaction.docChanged ? updateDecorations(transaction, decorations) : decorations,
        },
        props: { decorations: showMarkerAtCaret },
      }),
      calloutTitles(),
    ]
  },
})

/** Updates the decorations only in top-level blocks touched by the transaction. */
function updateDecorations({ doc, mapping }: Transaction, decorations: DecorationSet): DecorationSet {
  // The range starts inverted, so `from > to` afterwards means that no step replaced anything, as
  // when only a mark was added.
  let from = doc.content.size
  let to = 0
  for (const [index, map] of mapping.maps.entries()) {
    // Each map reports positions in the document right after its own step, so they have to go
    // through the later steps to fit the final one.
    const laterSteps = mapping.slice(index + 1)
    map.forEach((_oldStart, _oldEnd, start, end) => {
      // The start leans left and the end right, so content inserted at either edge by a later step
      // falls inside the range.
      from = Math.min(from, laterSteps.map(start, -1))
      to = Math.max(to, laterSteps.map(end, 1))
    })
  }
  const mapped = decorations.map(mapping, doc)
  if (from > to) return mapped
  const [first, last] = [doc.resolve(from), doc.resolve(to)]
  // Widens the range to whole top-level blocks. At depth 0 the position already lies between two
  // blocks and is kept.
  from = first.depth ? first.before(1) : from
  to = last.depth ? last.after(1) : to
  // `find` also returns decorations that merely touch the range. Those of a neighbouring block
  // must stay, because they aren't computed again below.
  const stale = mapped.find(from, to).filter((decoration) => decoration.from >= from && decoration.to <= to)
  // Most changes are typing in a top-level paragraph, which can't contain a callout.
  const fresh = first.depth === 1 && first.sameParent(last) ? [] : decorateCallouts(doc, from, to)
  return stale.length + fresh.length === 0 ? mapped : mapped.remove(stale).add(doc, fresh)
}

function decorateCallouts(document: Node, from: number, to: number): Decoration[] {
  const decorations: Decoration[] = []
  document.nodesBetween(from, to, (node, position) => {
    // Goes on into containers such as lists, which may hold quotes, but not into the text of a
    // textblock.
    if (node.type.name !== 'blockquote') return !node.isTextblock
    const header = node.firstChild
    const callout = header?.type.name === 'paragraph' && parseCalloutHeader(header.textContent)
    // A plain quote can still contain a callout deeper down, so its children are visited as well.
    if (!header || !callout) return true
    const { type, title, icon, fold, markerLength } = callout
    const attributes = {
      'data-callout-type': type,
      'data-callout-title': title,
      'data-callout-icon': icon,
      'data-callout-fold': fold,
    }
    // For a quote at 7, the header paragraph is at 8 and its text starts at 9; the seven
    // characters of `[!tip] ` are then decorated from 9 to 16.
    const start = position + 1
    // With nothing after the marker, the whole line counts as marker. Its size is taken from the
    // content, as `textContent` may leave out inline nodes that aren't text.
    const isUntitled = markerLength === header.textContent.length
    decorations.push(
      Decoration.node(position, position + node.nodeSize, {
        ...attributes,
        class: 'sorna-callout',
        'data-sorna-callout': 'true',
      }),
      Decoration.node(start, start + header.nodeSize, {
        ...attributes,
        class: isUntitled ? 'sorna-callout-header is-untitled' : 'sorna-callout-header',
        'aria-label': `${icon} ${title}`,
      }),
      Decoration.inline(start + 1, start + 1 + (isUntitled ? header.content.size : markerLength), {
        class: 'sorna-callout-marker',
      }),
    )
    return true
  })
  return decorations
}

function showMarkerAtCaret(state: EditorState): DecorationSet | undefined {
  const decorations = key.getState(state)
  const { $from } = state.selection
  // The depth has to be checked before `index(-1)` and `node(-1)`, which need a parent around the
  // text's block. Only the first child of a quote can hold a marker.
  if (!decorations || decorations === DecorationSet.empty || $from.depth < 2 || $from.index(-1) > 0) return decorations
  if ($from.node(-1).type.name !== 'blockquote') return decorations
  // `add` returns a new set, so the class disappears with the next state in which the selection
  // starts elsewhere.
  return decorations.add(state.doc, [Decoration.node($from.before(), $from.after(), { class: 'is-written' })])
}
