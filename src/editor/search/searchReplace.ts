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
  changedBlocks,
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

const nothingSearched: SearchReplaceState = {
  query: '',
  caseSensitive: false,
  wholeWord: false,
  useRegex: false,
  activeIndex: -1,
  matches: [],
  decorations: DecorationSet.empty,
}

export const readSearch = (state: EditorState) => searchReplaceKey.getState(state) ?? nothingSearched

export function createSearchReplaceExtension() {
  return Extension.create({
    name: 'searchReplace',

    addProseMirrorPlugins() {
      return [
        new Plugin<SearchReplaceState>({
          key: searchReplaceKey,
          state: { init: () => nothingSearched, apply: follow },
          props: { decorations: (state) => readSearch(state).decorations },
          // Autolinking after undoing thousands of replacements would take seconds.
          filterTransaction(transaction) {
            if (isHistoryTransaction(transaction)) transaction.setMeta('preventAutolink', true)
            return true
          },
          view(view) {
            const refresh: SearchMeta = { runtimeRefresh: true }
            const destroy = subscribeEditorRuntime(() => {
              if (!view.isDestroyed) view.dispatch(view.state.tr.setMeta(searchReplaceKey, refresh))
            })
            return { destroy }
          },
        }),
      ]
    },
  })
}

function follow(transaction: Transaction, state: SearchReplaceState, before: EditorState): SearchReplaceState {
  const { doc, docChanged } = transaction
  const meta = transaction.getMeta(searchReplaceKey) as SearchMeta | undefined
  if (meta) {
    if ('runtimeRefresh' in meta) return { ...state, decorations: buildSearchDecorations(doc, state) }
    const isMove = Object.keys(meta).join() === 'activeIndex'
    const found = isMove ? state : computeSearchState(doc, { ...state, ...meta })
    const activeIndex = clampIndex(meta.activeIndex ?? found.activeIndex, found.matches.length)
    if (isMove) return { ...found, activeIndex, decorations: moveActive(doc, found, activeIndex) }
    return activeIndex === found.activeIndex ? found : redecorate(doc, { ...found, activeIndex })
  }
  if (!docChanged || !state.query) return state
  return searchChanges(transaction, state, before.doc)
}

const clampIndex = (index: number, count: number) => clamp(index, -1, count - 1)

function computeSearchState(document: Node, state: SearchReplaceState): SearchReplaceState {
  const expression = buildSearchExpression(state)
  const matches = expression ? findSearchMatches(document, expression) : []
  return redecorate(document, { ...state, matches, activeIndex: activeAfterSearch(state.activeIndex, matches.length) })
}

/** Clamps the active index: if there are matches, one is active. */
const activeAfterSearch = (index: number, count: number) => Math.min(Math.max(0, index), count - 1)

/** Searches only changed blocks again; the other matches are mapped to their new positions. */
function searchChanges({ doc, mapping }: Transaction, state: SearchReplaceState, before: Node): SearchReplaceState {
  const expression = buildSearchExpression(state)
  const changed = changedBlocks(before, doc)
  if (!expression || !changed) return state
  const { old, now } = changed
  const shift = now.to - old.to
  const found = findSearchMatches(doc, expression, now)
  const kept = state.matches.filter(({ to }) => to <= old.from)
  const matches = [...kept, ...found]
  for (const { from, to } of state.matches) if (from >= old.to) matches.push({ from: from + shift, to: to + shift })
  const activeIndex = followActive(mapping, state, matches)
  if (!marksAll()) return redecorate(doc, { ...state, matches, activeIndex })
  const marked = state.decorations.map(mapping, doc)
  const decorations = marked.remove(marked.find(now.from, now.to)).add(doc, found.map(mark))
  return { ...state, matches, activeIndex, decorations: remark(doc, decorations, undefined, matches[activeIndex]) }
}

/** New index of the active match; if it was deleted, that of the next one. */
function followActive(mapping: Mappable, before: SearchReplaceState, matches: readonly SearchMatch[]): number {
  const end = mapping.map(before.matches[before.activeIndex]?.to ?? 0, -1)
  const index = matches.findIndex(({ to }) => to >= end)
  return index === -1 ? matches.length - 1 : index
}

/** In long notes, only the active match is highlighted. */
const marksAll = () => getEditorRuntimeDecision().capabilities.realtimeDecorations

// ---- decorations ----

const mark = ({ from, to }: SearchMatch) => Decoration.inline(from, to, { class: 'search-match' })

function redecorate(document: Node, state: SearchReplaceState): SearchReplaceState {
  return {
    ...state,
    decorations: buildSearchDecorations(document, state),
  }
}

function buildSearchDecorations(
  document: Node,
  { matches, activeIndex }: Pick<SearchReplaceState, 'matches' | 'activeIndex'>,
): DecorationSet {
  const active = matches[activeIndex]
  if (!marksAll()) return active ? DecorationSet.create(document, [markActive(active)]) : DecorationSet.empty
  return DecorationSet.create(
    document,
    matches.map((match) => (match === active ? markActive(match) : mark(match))),
  )
}

function markActive({ from, to }: SearchMatch): Decoration {
  return Decoration.inline(from, to, { class: 'search-match search-match-active' })
}

function moveActive(document: Node, state: SearchReplaceState, activeIndex: number): DecorationSet {
  const { matches, decorations } = state
  if (!marksAll()) return buildSearchDecorations(document, { matches, activeIndex })
  return remark(document, decorations, matches[state.activeIndex], matches[activeIndex])
}

function remark(
  document: Node,
  decorations: DecorationSet,
  last: SearchMatch | undefined,
  active: SearchMatch | undefined,
): DecorationSet {
  if (last && active && last.from === active.from) return decorations
  function at(match: SearchMatch | undefined): Decoration[] {
    return match
      ? decorations.find(match.from, match.to).filter(({ from, to }) => from === match.from && to === match.to)
      : []
  }
  return decorations
    .remove([...at(last), ...at(active)])
    .add(document, [...(last ? [mark(last)] : []), ...(active ? [markActive(active)] : [])])
}
