/*
 * Colours code blocks through inline decorations. The plugin state holds these and a queue of
 * blocks whose language is still to be detected; edits map the old decorations and redo the
 * changed blocks, while messages under the plugin key rebuild the whole state. The view part loads
 * the highlighter once the document contains code, measures the visible range in viewport mode and
 * works off the queue in idle time. Both parts share the variables of the closure, so highlighter
 * and range must be set before a message is sent.
 */
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { AttrStep } from '@tiptap/pm/transform'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { isMermaidLanguage } from '@/content/diagrams'
import { getEditorRuntimeDecision, isEditorCapabilityEnabled } from '@/content/runtime'
import type { CodeHighlighter } from '@/content/runtime/codeHighlighter'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { on } from '@/lib/events'
import { whenIdle } from '@/lib/whenIdle'
import { findScrollArea } from '@/platform/scrollCaretIntoView'
import { visitNodesBetween } from '../../visitNodesBetween'

/**
 * Offsets count from the start of the block's text, not of the document, so cached segments stay
 * valid when the block moves.
 */
interface HighlightSegment {
  from: number
  to: number
  classes: string
}

/**
 * `pos` lies before the node; its text begins at `pos + 1`.
 */
interface TextBlock {
  node: Node
  pos: number
}

/** Code whose language must be detected. This is slow and runs when the browser is idle. */
interface PendingBlock {
  language: string
  code: string
}

interface HighlightState {
  decorations: DecorationSet
  pending: PendingBlock[]
}

/**
 * `refresh` rebuilds from the current closure variables. `guessed` also delivers the segments of a
 * finished detection.
 */
type PluginMessage = { refresh: true } | { guessed: PendingBlock; segments: HighlightSegment[] }

const key = new PluginKey<HighlightState>('sornaCodeBlockHighlight')
const codeBlockType = 'codeBlock'
/**
 * In characters. Longer code waits for idle time if its language must be detected; with a known
 * grammar it is highlighted at once, whatever its length.
 */
const maxSyncLength = 2000
const maxCached = 200
/**
 * In document positions, added on both sides of the visible part so that short scrolls meet code
 * already coloured.
 */
const viewportMargin = 12_000
const emptyState: HighlightState = { decorations: DecorationSet.empty, pending: [] }
const plainLanguages = new Set(['text', 'plaintext', 'plain', 'txt'])

export function createCodeBlockHighlightPlugin(): Plugin<HighlightState> {
  const cache = new Map<string, HighlightSegment[]>()
  let highlighter: CodeHighlighter | null = null
  let view: EditorView | null = null
  let visibleRange: { from: number; to: number } | null = null
  /** The last document without code blocks, to skip searching it again. */
  let documentWithoutCode: Node | undefined

  const isViewportOnly = () => getEditorRuntimeDecision().mode === 'viewport-optimized'

  // A Map iterates in order of insertion, so deleting and setting a key again makes it the newest.
  // The 201st entry pushes out the one unused for longest.
  function cacheSegments(cacheKey: string, segments: HighlightSegment[]): HighlightSegment[] {
    cache.delete(cacheKey)
    cache.set(cacheKey, segments)
    const oldest = cache.keys().next().value
    if (cache.size > maxCached && oldest !== undefined) cache.delete(oldest)
    return segments
  }

  // An empty array means there is nothing to colour; null means that detection is postponed and
  // the block belongs in the queue.
  function highlightBlock(codeHighlighter: CodeHighlighter, { node }: TextBlock): HighlightSegment[] | null {
    const language = languageOf(node)
    const code = node.textContent
    if (plainLanguages.has(language) || isMermaidLanguage(language)) return []
    const hasGrammar = language !== 'auto' && codeHighlighter.registered(language)
    // A language without a grammar is detected just like 'auto', so both share one cache entry for
    // the same code.
    const cacheKey = highlightCacheKey(hasGrammar ? language : 'auto', code)
    const cached = cache.get(cacheKey)
    // Stored again to mark the entry as recently used.
    if (cached) return cacheSegments(cacheKey, cached)
    if (hasGrammar) {
      return cacheSegments(
        cacheKey,
        trySegments(() => codeHighlighter.highlight(language, code)),
      )
    }
    // Detection would hold up typing in long code or during input composition. Code of 2000
    // characters is still handled here, 2001 is not.
    if (view?.composing || code.length > maxSyncLength) return null
    return cacheSegments(
      cacheKey,
      trySegments(() => codeHighlighter.highlightAuto(code)),
    )
  }

  function highlightBlocks(blocks: readonly TextBlock[]): { decorations: Decoration[]; pending: PendingBlock[] } {
    const decorations: Decoration[] = []
    const pending: PendingBlock[] = []
    if (!highlighter) return { decorations, pending }
    for (const block of blocks) {
      const segments = highlightBlock(highlighter, block)
      if (!segments) pending.push({ language: languageOf(block.node), code: block.node.textContent })
      // Steps over the block's opening boundary: segment 0 to 5 of a block at 20 becomes 21 to 26.
      const start = block.pos + 1
      for (const { from, to, classes } of segments ?? []) {
        decorations.push(Decoration.inline(start + from, start + to, { class: classes }))
      }
    }
    return { decorations, pending }
  }

  function highlightDocument(document: Node): HighlightState {
    if (!highlighter || !isEditorCapabilityEnabled('syntax-highlight')) return emptyState
    // The state is created before the view has measured anything. In viewport mode it stays empty
    // until `refresh` supplies a range.
    if (isViewportOnly() && !visibleRange) return emptyState
    const { decorations, pending } = highlightBlocks(
      collectCodeBlocks(document, isViewportOnly() ? visibleRange : null),
    )
    return { decorations: DecorationSet.create(document, decorations), pending }
  }

  function updateHighlighting(transaction: Transaction, state: HighlightState): HighlightState {
    // Blocks the edit did not touch keep their decorations, moved to the new positions; they are
    // not highlighted again.
    const decorations = state.decorations.map(transaction.mapping, transaction.doc)
    const changedBlocks = findChangedBlocks(transaction)
    const changedCode = changedBlocks.filter(isCode)
    // If there was no code before and no changed block is code, there is none now. Carrying the
    // mark forward spares `load` a search of the whole document at each key.
    if (changedCode.length === 0 && transaction.before === documentWithoutCode) documentWithoutCode = transaction.doc
    // Looks at changed blocks of any type: a code block turned into a paragraph would otherwise
    // keep its colours.
    const old = changedBlocks.flatMap(({ node, pos }) => decorations.find(pos, pos + node.nodeSize))
    const canHighlight = highlighter && isEditorCapabilityEnabled('syntax-highlight')
    if (changedCode.length === 0 || !canHighlight) {
      return { ...state, decorations: old.length > 0 ? decorations.remove(old) : decorations }
    }
    const fresh = highlightBlocks(changedCode)
    // Queued entries can be outdated after this edit. They are sorted out when detection runs, not
    // here.
    return {
      decorations: decorations.remove(old).add(transaction.doc, fresh.decorations),
      pending: [...state.pending, ...fresh.pending],
    }
  }

  return new Plugin<HighlightState>({
    key,
    state: {
      init: (_config, { doc }) => highlightDocument(doc),
      apply(transaction, state) {
        const message = transaction.getMeta(key) as PluginMessage | undefined
        // The range follows edits between two measurements. The start maps to the left and the end
        // to the right, so text inserted at either edge stays inside.
        if (visibleRange && transaction.docChanged) {
          visibleRange = {
            from: transaction.mapping.map(visibleRange.from, -1),
            to: transaction.mapping.map(visibleRange.to),
          }
        }
        // The segments must be cached before the rebuild, which then finds them under the same
        // key. Otherwise the long block would be queued again.
        if (message && 'guessed' in message) {
          cacheSegments(highlightCacheKey('auto', message.guessed.code), message.segments)
          return highlightDocument(transaction.doc)
        }
        if (message) return highlightDocument(transaction.doc)
        return transaction.docChanged ? updateHighlighting(transaction, state) : state
      },
    },
    props: { decorations: (state) => key.getState(state)?.decorations },

    view(editorView) {
      view = editorView
      const abortController = new AbortController()
      const { signal } = abortController
      let frame = 0
      let cancelDetection: (() => void) | undefined
      let isLoading = false

      function send(message: PluginMessage): void {
        if (!signal.aborted) {
          // Colouring is not an edit, so it must not become an undo step. After `destroy` nothing
          // is dispatched.
          editorView.dispatch(editorView.state.tr.setMeta(key, message).setMeta('addToHistory', false))
        }
      }

      /** Loads the grammars only when the note contains code. */
      function load(): void {
        const { doc } = editorView.state
        // `isLoading` stays true after success, when `highlighter` takes over as the guard.
        if (highlighter || isLoading || doc === documentWithoutCode) return
        if (collectCodeBlocks(doc, null).length === 0) {
          documentWithoutCode = doc
          return
        }
        documentWithoutCode = undefined
        isLoading = true
        loadCodeHighlighter().then(
          (loaded) => {
            highlighter = loaded
            refresh()
          },
          (error) => {
            // Allows another attempt at the next document change.
            isLoading = false
            console.warn('[editor] code highlighting is not available:', error)
          },
        )
      }

      function refresh(): void {
        // Measured before the message is sent, because `highlightDocument` reads the range while
        // the transaction is applied.
        visibleRange = isViewportOnly() ? measureVisibleRange(editorView) : null
        send({ refresh: true })
        detectNextLanguage()
      }

      function refreshOnNextFrame(): void {
        // A nonzero `frame` means a measurement is already scheduled, so many scroll events in one
        // frame lead to a single one.
        if (!isViewportOnly() || frame) return
        frame = requestAnimationFrame(() => {
          frame = 0
          const next = measureVisibleRange(editorView)
          if (next.from !== visibleRange?.from || next.to !== visibleRange?.to) refresh()
        })
      }

      // Schedules at most one detection at a time. `pending[0]` only tells whether the queue has
      // entries; which one is processed is decided in the idle callback.
      function detectNextLanguage(): void {
        const next = key.getState(editorView.state)?.pending[0]
        if (!next || cancelDetection || editorView.composing) return
        cancelDetection = whenIdle(
          () => {
            // Cleared first, so that the call at the end, or one after a composition, can schedule
            // the next detection.
            cancelDetection = undefined
            if (signal.aborted || editorView.composing || !highlighter) return
            const { pending } = key.getState(editorView.state) ?? emptyState
            // Each edit of a long block queues another version of it. Searching from the end finds
            // the newest that still matches the document.
            const target = pending.findLast((block) => isInDocument(editorView.state.doc, block))
            // The queued blocks were changed or deleted.
            if (!target) return send({ refresh: true })
            const highlight = highlighter
            send({ guessed: target, segments: trySegments(() => highlight.highlightAuto(target.code)) })
            detectNextLanguage()
          },
          1000,
          250,
        )
      }

      // Listens on the document: finding the scroll container now would force a layout while the note opens.
      document.addEventListener('scroll', refreshOnNextFrame, { capture: true, passive: true, signal })
      window.addEventListener('resize', refreshOnNextFrame, { signal })
      on('sorna:editor-runtime-change', () => queueMicrotask(refresh), signal)
      // Detection is skipped during composition, so it has to be started again here.
      editorView.dom.addEventListener('compositionend', () => queueMicrotask(detectNextLanguage), { signal })
      queueMicrotask(() => !signal.aborted && load())

      return {
        update(_view, before) {
          // The plugin's own messages leave the document unchanged and stop here, so a dispatch
          // from `send` does not start another round.
          if (editorView.state.doc === before.doc) return
          load()
          detectNextLanguage()
        },
        // Ends the listeners bound to the signal, as well as a scheduled frame or detection, which
        // the signal does not cancel.
        destroy() {
          abortController.abort()
          cancelAnimationFrame(frame)
          cancelDetection?.()
          view = null
        },
      }
    },
  })
}

/**
 * The separator keeps the parts distinct: without it, 'c' with 'pp x' and 'cpp' with ' x' would
 * share a key.
 */
const highlightCacheKey = (language: string, code: string) => `${language}\0${code}`

/**
 * A missing or empty language counts as 'auto'.
 */
const languageOf = (node: Node) => String(node.attrs.language || 'auto').toLowerCase()

const isCode = ({ node }: TextBlock) => node.type.name === codeBlockType

const collectCodeBlocks = (document: Node, range: { from: number; to: number } | null) =>
  collectTextBlocks(document, range).filter(isCode)

function collectTextBlocks(document: Node, range: { from: number; to: number } | null): TextBlock[] {
  const blocks: TextBlock[] = []
  const end = document.content.size
  // Clamped, since a range may reach past the end of this document.
  const from = Math.min(range?.from ?? 0, end)
  visitNodesBetween(document, from, Math.min(range?.to ?? end, end), (node, pos) => {
    if (node.isTextblock) blocks.push({ node, pos })
    return !node.isTextblock
  })
  return blocks
}

/**
 * Returns the text blocks touched by the steps, with positions in the final document. The map is
 * keyed by position, so a block changed by several steps appears once.
 */
function findChangedBlocks({ steps, mapping, doc }: Transaction): TextBlock[] {
  const blocks = new Map<number, TextBlock>()
  function addBlocks(from: number, to: number): void {
    const size = doc.content.size
    for (const block of collectTextBlocks(doc, { from: Math.max(0, from), to: Math.min(size, to) })) {
      blocks.set(block.pos, block)
    }
  }
  steps.forEach((step, index) => {
    // Positions of a step refer to the document right after it; the remaining maps carry them on
    // to the final one.
    const after = mapping.slice(index + 1)
    // The step map of an attribute change is empty.
    if (step instanceof AttrStep) addBlocks(after.map(step.pos, -1), after.map(step.pos + 1))
    // A deletion gives an empty range with `newStart` equal to `newEnd`, which still leads to the
    // block around it.
    mapping.maps[index]?.forEach((_oldStart, _oldEnd, newStart, newEnd) => {
      addBlocks(after.map(newStart, -1), after.map(newEnd))
    })
  })
  return [...blocks.values()]
}

/**
 * Compares text and language instead of a position, because the block may have moved since it was
 * queued.
 */
function isInDocument(document: Node, { language, code }: PendingBlock): boolean {
  return collectCodeBlocks(document, null).some(
    ({ node }) => node.textContent === code && languageOf(node) === language,
  )
}

type Tree = ReturnType<CodeHighlighter['highlight']>

/** Returns no segments if the grammar throws. */
function trySegments(highlight: () => Tree): HighlightSegment[] {
  try {
    return toHighlightSegments(highlight())
  } catch {
    return []
  }
}

type TreeNode = Tree | Tree['children'][number]

/**
 * Flattens the highlighter's tree into ranges. For a keyword element with 'const' followed by
 * plain ' a', it gives one segment from 0 to 5, while the offset moves on to 7.
 */
function toHighlightSegments(tree: TreeNode): HighlightSegment[] {
  const segments: HighlightSegment[] = []
  let offset = 0
  function walk(node: TreeNode, inherited: readonly string[]): void {
    if (node.type === 'text') {
      const to = offset + node.value.length
      if (inherited.length > 0 && to > offset) segments.push({ from: offset, to, classes: inherited.join(' ') })
      offset = to
    } else if ('children' in node) {
      const className = node.type === 'element' ? node.properties.className : undefined
      // Classes add up on the way down, so text in nested elements gets those of all its
      // ancestors. Nodes without a class list pass on what they inherited.
      const classes = Array.isArray(className) ? [...inherited, ...className.map(String)] : inherited
      for (const child of node.children) walk(child as TreeNode, classes)
    }
  }
  walk(tree, [])
  return segments
}

/** The visible range of the document, with a margin above and below. */
function measureVisibleRange(view: EditorView): { from: number; to: number } {
  const editorRect = view.dom.getBoundingClientRect()
  const viewport = findScrollArea(view.dom)?.getBoundingClientRect() ?? {
    top: 0,
    left: 0,
    bottom: window.innerHeight,
  }
  // One pixel inside the edge, as are the heights below, so that the lookup hits the editor and
  // not its border.
  const left = Math.max(editorRect.left, viewport.left) + 1
  const positionAt = (top: number) => view.posAtCoords({ left, top })?.pos
  const { from, to } = view.state.selection
  // Where no position is found at a point, the selection stands in for it.
  const first = positionAt(Math.max(editorRect.top, viewport.top) + 1) ?? from
  const last = positionAt(Math.min(editorRect.bottom, viewport.bottom) - 1) ?? to
  // The fallback can put `first` behind `last`, hence min and max. Positions 15000 and 18000 give
  // 3000 to 30000, if the document is that long.
  return {
    from: Math.max(0, Math.min(first, last) - viewportMargin),
    to: Math.min(view.state.doc.content.size, Math.max(first, last) + viewportMargin),
  }
}
