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
import { nodesNear } from '../../nodesNear'

interface HighlightSegment {
  from: number
  to: number
  classes: string
}

interface Line {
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

type Message = { refresh: true } | { guessed: PendingBlock; segments: HighlightSegment[] }

const key = new PluginKey<HighlightState>('sornaCodeBlockHighlight')
const typeName = 'codeBlock'
const maxSyncLength = 2000
const maxCached = 200
const viewportMargin = 12_000
const nothing: HighlightState = { decorations: DecorationSet.empty, pending: [] }
const plainLanguages = new Set(['text', 'plaintext', 'plain', 'txt'])

/** Highlights code. After an edit, only the changed code block is highlighted again. */
export function createCodeBlockHighlightPlugin(): Plugin<HighlightState> {
  const cache = new Map<string, HighlightSegment[]>()
  let highlighter: CodeHighlighter | null = null
  let view: EditorView | null = null
  let visible: { from: number; to: number } | null = null
  /** The last document without code blocks, to skip searching it again. */
  let plain: Node | undefined

  const isWindowed = () => getEditorRuntimeDecision().mode === 'viewport-optimized'

  function remember(cacheKey: string, segments: HighlightSegment[]): HighlightSegment[] {
    cache.delete(cacheKey)
    cache.set(cacheKey, segments)
    const oldest = cache.keys().next().value
    if (cache.size > maxCached && oldest !== undefined) cache.delete(oldest)
    return segments
  }

  /** The highlighted segments of a block; null if its language must be detected first. */
  function segmentsOf(highlight: CodeHighlighter, { node }: Line): HighlightSegment[] | null {
    const language = languageOf(node)
    const code = node.textContent
    if (plainLanguages.has(language) || isMermaidLanguage(language)) return []
    const isNamed = language !== 'auto' && highlight.registered(language)
    const cacheKey = highlightCacheKey(isNamed ? language : 'auto', code)
    const known = cache.get(cacheKey)
    if (known) return remember(cacheKey, known)
    if (isNamed) {
      return remember(
        cacheKey,
        attempt(() => highlight.highlight(language, code)),
      )
    }
    if (view?.composing || code.length > maxSyncLength) return null
    return remember(
      cacheKey,
      attempt(() => highlight.highlightAuto(code)),
    )
  }

  function color(blocks: readonly Line[]): { decorations: Decoration[]; pending: PendingBlock[] } {
    const decorations: Decoration[] = []
    const pending: PendingBlock[] = []
    if (!highlighter) return { decorations, pending }
    for (const block of blocks) {
      const segments = segmentsOf(highlighter, block)
      if (!segments) pending.push({ language: languageOf(block.node), code: block.node.textContent })
      const start = block.pos + 1
      for (const { from, to, classes } of segments ?? []) {
        decorations.push(Decoration.inline(start + from, start + to, { class: classes }))
      }
    }
    return { decorations, pending }
  }

  function build(document: Node): HighlightState {
    if (!highlighter || !isEditorCapabilityEnabled('syntax-highlight')) return nothing
    if (isWindowed() && !visible) return nothing
    const { decorations, pending } = color(collectCodeBlocks(document, isWindowed() ? visible : null))
    return { decorations: DecorationSet.create(document, decorations), pending }
  }

  function follow(transaction: Transaction, state: HighlightState): HighlightState {
    const decorations = state.decorations.map(transaction.mapping, transaction.doc)
    const touched = touchedLines(transaction)
    const changed = touched.filter(isCode)
    if (changed.length === 0 && transaction.before === plain) plain = transaction.doc
    const old = touched.flatMap(({ node, pos }) => decorations.find(pos, pos + node.nodeSize))
    const isColored = highlighter && isEditorCapabilityEnabled('syntax-highlight')
    if (changed.length === 0 || !isColored) {
      return { ...state, decorations: old.length > 0 ? decorations.remove(old) : decorations }
    }
    const fresh = color(changed)
    return {
      decorations: decorations.remove(old).add(transaction.doc, fresh.decorations),
      pending: [...state.pending, ...fresh.pending],
    }
  }

  return new Plugin<HighlightState>({
    key,
    state: {
      init: (_config, { doc }) => build(doc),
      apply(transaction, state) {
        const message = transaction.getMeta(key) as Message | undefined
        if (visible && transaction.docChanged) {
          visible = { from: transaction.mapping.map(visible.from, -1), to: transaction.mapping.map(visible.to) }
        }
        if (message && 'guessed' in message) {
          remember(highlightCacheKey('auto', message.guessed.code), message.segments)
          return build(transaction.doc)
        }
        if (message) return build(transaction.doc)
        return transaction.docChanged ? follow(transaction, state) : state
      },
    },
    props: { decorations: (state) => key.getState(state)?.decorations },

    view(editorView) {
      view = editorView
      const listening = new AbortController()
      const { signal } = listening
      let frame = 0
      let idle: (() => void) | undefined
      let isLoading = false

      function send(message: Message): void {
        if (!signal.aborted) {
          editorView.dispatch(editorView.state.tr.setMeta(key, message).setMeta('addToHistory', false))
        }
      }

      /** Loads the grammars only when the note contains code. */
      function load(): void {
        const { doc } = editorView.state
        if (highlighter || isLoading || doc === plain) return
        if (collectCodeBlocks(doc, null).length === 0) {
          plain = doc
          return
        }
        plain = undefined
        isLoading = true
        loadCodeHighlighter().then(
          (loaded) => {
            highlighter = loaded
            refresh()
          },
          (error) => {
            isLoading = false
            console.warn('[editor] code highlighting is not available:', error)
          },
        )
      }

      function refresh(): void {
        visible = isWindowed() ? measureVisible(editorView) : null
        send({ refresh: true })
        guess()
      }

      function refreshSoon(): void {
        if (!isWindowed() || frame) return
        frame = requestAnimationFrame(() => {
          frame = 0
          const next = measureVisible(editorView)
          if (next.from !== visible?.from || next.to !== visible?.to) refresh()
        })
      }

      /** Detects the language of one block at a time when the browser is idle. */
      function guess(): void {
        const next = key.getState(editorView.state)?.pending[0]
        if (!next || idle || editorView.composing) return
        idle = whenIdle(
          () => {
            idle = undefined
            if (signal.aborted || editorView.composing || !highlighter) return
            const { pending } = key.getState(editorView.state) ?? nothing
            const wanted = pending.findLast((block) => isInDocument(editorView.state.doc, block))
            if (!wanted) return
            const highlight = highlighter
            send({ guessed: wanted, segments: attempt(() => highlight.highlightAuto(wanted.code)) })
            guess()
          },
          1000,
          250,
        )
      }

      // Listens on the document: finding the scroll container now would force a layout while the note opens.
      document.addEventListener('scroll', refreshSoon, { capture: true, passive: true, signal })
      window.addEventListener('resize', refreshSoon, { signal })
      on('sorna:editor-runtime-change', () => queueMicrotask(refresh), signal)
      editorView.dom.addEventListener('compositionend', () => queueMicrotask(guess), { signal })
      queueMicrotask(() => !signal.aborted && load())

      return {
        update(_view, before) {
          if (editorView.state.doc === before.doc) return
          load()
          guess()
        },
        destroy() {
          listening.abort()
          cancelAnimationFrame(frame)
          idle?.()
          view = null
        },
      }
    },
  })
}

const highlightCacheKey = (language: string, code: string) => `${language}\0${code}`

const languageOf = (node: Node) => String(node.attrs.language || 'auto').toLowerCase()

const isCode = ({ node }: Line) => node.type.name === typeName

const collectCodeBlocks = (document: Node, range: { from: number; to: number } | null) =>
  collectLines(document, range).filter(isCode)

function collectLines(document: Node, range: { from: number; to: number } | null): Line[] {
  const lines: Line[] = []
  const end = document.content.size
  const from = Math.min(range?.from ?? 0, end)
  nodesNear(document, from, Math.min(range?.to ?? end, end), (node, pos) => {
    if (node.isTextblock) lines.push({ node, pos })
    return !node.isTextblock
  })
  return lines
}

/** The text blocks changed by a transaction, with their new positions. */
function touchedLines({ steps, mapping, doc }: Transaction): Line[] {
  const lines = new Map<number, Line>()
  function look(from: number, to: number): void {
    const size = doc.content.size
    for (const line of collectLines(doc, { from: Math.max(0, from), to: Math.min(size, to) })) {
      lines.set(line.pos, line)
    }
  }
  steps.forEach((step, index) => {
    const after = mapping.slice(index + 1)
    // The step map of an attribute change is empty.
    if (step instanceof AttrStep) look(after.map(step.pos, -1), after.map(step.pos + 1))
    mapping.maps[index]?.forEach((_oldStart, _oldEnd, newStart, newEnd) => {
      look(after.map(newStart, -1), after.map(newEnd))
    })
  })
  return [...lines.values()]
}

function isInDocument(document: Node, { language, code }: PendingBlock): boolean {
  return collectCodeBlocks(document, null).some(
    ({ node }) => node.textContent === code && languageOf(node) === language,
  )
}

type Tree = ReturnType<CodeHighlighter['highlight']>

/** Returns no segments if the grammar throws. */
function attempt(highlight: () => Tree): HighlightSegment[] {
  try {
    return toHighlightSegments(highlight())
  } catch {
    return []
  }
}

type TreeNode = Tree | Tree['children'][number]

function toHighlightSegments(tree: TreeNode): HighlightSegment[] {
  const segments: HighlightSegment[] = []
  let offset = 0
  function walk(node: TreeNode, inherited: readonly string[]): void {
    if (node.type === 'text') {
      const to = offset + node.value.length
      if (inherited.length > 0 && to > offset) segments.push({ from: offset, to, classes: inherited.join(' ') })
      offset = to
    } else if ('children' in node) {
      const own = node.type === 'element' ? node.properties.className : undefined
      const classes = Array.isArray(own) ? [...inherited, ...own.map(String)] : inherited
      for (const child of node.children) walk(child as TreeNode, classes)
    }
  }
  walk(tree, [])
  return segments
}

/** The visible range of the document, with a margin above and below. */
function measureVisible(view: EditorView): { from: number; to: number } {
  const editor = view.dom.getBoundingClientRect()
  const scroller = scrollParent(view.dom)
  const frame =
    scroller instanceof Element ? scroller.getBoundingClientRect() : { top: 0, left: 0, bottom: window.innerHeight }
  const left = Math.max(editor.left, frame.left) + 1
  const at = (top: number) => view.posAtCoords({ left, top })?.pos
  const { from, to } = view.state.selection
  const first = at(Math.max(editor.top, frame.top) + 1) ?? from
  const last = at(Math.min(editor.bottom, frame.bottom) - 1) ?? to
  return {
    from: Math.max(0, Math.min(first, last) - viewportMargin),
    to: Math.min(view.state.doc.content.size, Math.max(first, last) + viewportMargin),
  }
}

function scrollParent(element: Element): Element | Window {
  for (let parent = element.parentElement; parent && parent !== document.body; parent = parent.parentElement) {
    if (/auto|scroll|overlay/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return window
}
