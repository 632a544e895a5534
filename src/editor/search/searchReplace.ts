/*
 * Keeps an editor's search in plugin state: the options, the matches in document order, the active
 * index and the highlights drawn for them. Callers attach a `SearchMeta` to a transaction, and
 * `applySearch` turns it into a new search, a move of the active match or a redraw of the
 * highlights. A document change without such meta goes to `updateMatches`, which searches only the
 * changed blocks. The highlights are derived from matches and active index, so the three have to
 * change together. `readSearch` is the way to get the result.
 */
import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import type { Mappable } from '@tiptap/pm/transform'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { getEditorRuntimeDecision, subscribeEditorRuntime } from '@/content/runtime'
import { clamp } from '@/lib/clamp'
import {
  buildSearchExpression,
  findChangedBlocks,
  findSearchMatches,
  type SearchMatch,
  type SearchOptions,
} from './searchMatches'

interface SearchReplaceState extends SearchOptions {
  /** -1 if no match is active. */
  activeIndex: number
  /** In the document's order. */
  matches: SearchMatch[]
  decorations: DecorationSet
}

export type SearchMeta =
  /** The performance mode has changed, and with it the set of highlighted matches. */
  | { runtimeRefresh: true }
  /** `activeIndex` alone changes the active match; other fields start a new search. */
  | (Partial<SearchOptions> & { activeIndex?: number })

export const searchReplaceKey = new PluginKey<SearchReplaceState>('searchReplace')

/**
 * Also the fallback of `readSearch` for an editor without the plugin, so its callers never have to
 * handle undefined.
 */
const emptySearch: SearchReplaceState = {
  query: '',
  caseSensitive: false,
  wholeWord: false,
  useRegex: false,
  activeIndex: -1,
  matches: [],
  decorations: DecorationSet.empty,
}

export const readSearch = (state: EditorState) => searchReplaceKey.getState(state) ?? emptySearch

export function createSearchReplaceExtension() {
  return Extension.create({
    name: 'searchReplace',

    addProseMirrorPlugins() {
      return [
        new Plugin<SearchReplaceState>({
          key: searchReplaceKey,
          state: { init: () => emptySearch, apply: applySearch },
          props: { decorations: (state) => readSearch(state).decorations },
          // Autolinking after undoing thousands of replacements would take seconds.
          filterTransaction(transaction) {
            if (isHistoryTransaction(transaction)) transaction.setMeta('preventAutolink', true)
            // Nothing is rejected. The filter is used because it sees the transaction before other
            // plugins append theirs in response to it.
            return true
          },
          view(view) {
            const refresh: SearchMeta = { runtimeRefresh: true }
            const destroy = subscribeEditorRuntime(() => {
              // Dispatches a transaction without steps: the highlights are part of the plugin
              // state and can change only through `applySearch`.
              if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta(searchReplaceKey, refresh))
            })
            return { destroy }
          },
        }),
      ]
    },
  })
}

function applySearch(transaction: Transaction, state: SearchReplaceState, before: EditorState): SearchReplaceState {
  const { doc, docChanged } = transaction
  const meta = transaction.getMeta(searchReplaceKey) as SearchMeta | undefined
  if (meta) {
    // Keeps the matches without searching, since a refresh doesn't change the text.
    if ('runtimeRefresh' in meta) return { ...state, decorations: buildSearchDecorations(doc, state) }
    // `{ activeIndex: 3 }` only moves the active match, while `{ query: 'a', activeIndex: 0 }` has
    // more keys and searches again.
    const changesOnlyActive = Object.keys(meta).join() === 'activeIndex'
    const next = changesOnlyActive ? state : computeSearchState(doc, { ...state, ...meta })
    // Allows -1, so a caller can leave all matches inactive. With 5 matches, 7 becomes 4; with
    // none, the result is -1.
    const activeIndex = clampIndex(meta.activeIndex ?? next.activeIndex, next.matches.length)
    // `next` still holds the old index here, which `redecorateActive` needs to find the highlight
    // it has to reset.
    if (changesOnlyActive) return { ...next, activeIndex, decorations: redecorateActive(doc, next, activeIndex) }
    // The new search has already been decorated with an index of at least 0 if there are matches.
    // The two differ only if the caller asked for -1, and then the highlights are built again
    // without an active one.
    return activeIndex === next.activeIndex ? next : decorate(doc, { ...next, activeIndex })
  }
  if (!docChanged || !state.query) return state
  return updateMatches(transaction, state, before.doc)
}

const clampIndex = (index: number, count: number) => clamp(index, -1, count - 1)

function computeSearchState(document: Node, state: SearchReplaceState): SearchReplaceState {
  const expression = buildSearchExpression(state)
  // An empty query and an invalid pattern both give no expression, and so no matches and the index
  // -1.
  const matches = expression ? findSearchMatches(document, expression) : []
  return decorate(document, {
    ...state,
    matches,
    activeIndex: clampActiveIndex(state.activeIndex, matches.length),
  })
}

/** Unlike `clampIndex`, returns -1 only if there are no matches. */
const clampActiveIndex = (index: number, count: number) => Math.min(Math.max(0, index), count - 1)

/** Searches only changed blocks again; the other matches are mapped to their new positions. */
function updateMatches({ doc, mapping }: Transaction, state: SearchReplaceState, before: Node): SearchReplaceState {
  const expression = buildSearchExpression(state)
  const changed = findChangedBlocks(before, doc)
  if (!expression || !changed) return state
  const { oldRange, newRange } = changed
  // Text behind the changed blocks moves by this distance. If a block that ended at 20 now ends at
  // 23, a match at 30–34 moves to 33–37.
  const shift = newRange.to - oldRange.to
  const found = findSearchMatches(doc, expression, newRange)
  const kept = state.matches.filter(({ to }) => to <= oldRange.from)
  // Order matters: matches before the change, then those found in it, then the shifted ones behind
  // it. `mapActiveIndex` relies on the document's order.
  const matches = [...kept, ...found]
  for (const { from, to } of state.matches)
    if (from >= oldRange.to) matches.push({ from: from + shift, to: to + shift })
  const activeIndex = mapActiveIndex(mapping, state, matches)
  if (!highlightsAllMatches()) return decorate(doc, { ...state, matches, activeIndex })
  const mapped = state.decorations.map(mapping, doc)
  // Mapped highlights in the changed blocks may no longer fit a match, so they are replaced by
  // those just found. The active match is marked afterwards.
  const decorations = mapped.remove(mapped.find(newRange.from, newRange.to)).add(doc, found.map(decorateMatch))
  return {
    ...state,
    matches,
    activeIndex,
    decorations: markActive(doc, decorations, undefined, matches[activeIndex]),
  }
}

/** New index of the active match; if it was deleted, that of the next one. */
function mapActiveIndex(mapping: Mappable, before: SearchReplaceState, matches: readonly SearchMatch[]): number {
  // With -1, text inserted directly behind the match doesn't move its end. If the active match at
  // 10–15 is deleted, its end maps to 10, and the first match ending at 10 or later becomes
  // active. If there is none, the last one does.
  const end = mapping.map(before.matches[before.activeIndex]?.to ?? 0, -1)
  const index = matches.findIndex(({ to }) => to >= end)
  return index === -1 ? matches.length - 1 : index
}

/** In long notes, only the active match is highlighted. */
const highlightsAllMatches = () => getEditorRuntimeDecision().capabilities.realtimeDecorations

// ---- decorations ----

const decorateMatch = ({ from, to }: SearchMatch) => Decoration.inline(from, to, { class: 'search-match' })

function decorate(document: Node, state: SearchReplaceState): SearchReplaceState {
  return {
    ...state,
    decorations: buildSearchDecorations(document, state),
  }
}

function buildSearchDecorations(
  document: Node,
  { matches, activeIndex }: Pick<SearchReplaceState, 'matches' | 'activeIndex'>,
): DecorationSet {
  // Compared by identity below, so the active match has to be an object from `matches`, not a
  // copy.
  const active = matches[activeIndex]
  if (!highlightsAllMatches())
    return active ? DecorationSet.create(document, [decorateActiveMatch(active)]) : DecorationSet.empty
  return DecorationSet.create(
    document,
    matches.map((match) => (match === active ? decorateActiveMatch(match) : decorateMatch(match))),
  )
}

function decorateActiveMatch({ from, to }: SearchMatch): Decoration {
  return Decoration.inline(from, to, { class: 'search-match search-match-active' })
}

function redecorateActive(document: Node, state: SearchReplaceState, activeIndex: number): DecorationSet {
  const { matches, decorations } = state
  if (!highlightsAllMatches()) return buildSearchDecorations(document, { matches, activeIndex })
  return markActive(document, decorations, matches[state.activeIndex], matches[activeIndex])
}

/**
 * Exchanges at most two highlights instead of building the whole set again, which matters with
 * thousands of matches.
 */
function markActive(
  document: Node,
  decorations: DecorationSet,
  previous: SearchMatch | undefined,
  active: SearchMatch | undefined,
): DecorationSet {
  if (previous && active && previous.from === active.from) return decorations
  function findDecorations(match: SearchMatch | undefined): Decoration[] {
    // `find` also returns highlights that merely touch the range: in "aaaa", the matches 1–3 and
    // 3–5 of "aa" touch at 3. Only the one with the exact range may be removed.
    return match
      ? decorations.find(match.from, match.to).filter(({ from, to }) => from === match.from && to === match.to)
      : []
  }
  return decorations
    .remove([...findDecorations(previous), ...findDecorations(active)])
    .add(document, [...(previous ? [decorateMatch(previous)] : []), ...(active ? [decorateActiveMatch(active)] : [])])
}
