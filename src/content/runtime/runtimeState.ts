import { announce } from '@/lib/events'
import { createObservableValue } from '@/lib/observableValue'
import { profileContent } from './contentProfile'
import {
  buildEditorRuntimeDecision,
  type EditorRuntimeDecision,
  type EditorRuntimeMode,
  type EditorRuntimeReason,
  isFarBelowLimits,
  modeRank,
} from './decideEditorRuntime'

/**
 * The one current decision of the page and the note it belongs to. Whoever loads a note sets it; from then on it only
 * rises, when the page turns out to be slow.
 */
interface EditorRuntimeState {
  readonly noteId: string | null
  readonly decision: EditorRuntimeDecision
}

const minLongTask = 200
const maxTaskAge = 5000
const styleId = 'sorna-editor-runtime-style'
const maxEditAge = 1000

const state = createObservableValue<EditorRuntimeState>({
  noteId: null,
  decision: buildEditorRuntimeDecision('normal', [], profileContent('')),
})

let longTasks: number[] = []
let lastEdit = Number.NEGATIVE_INFINITY
export const getEditorRuntimeState = state.get

export const getEditorRuntimeDecision = () => state.get().decision

export const subscribeEditorRuntime = state.subscribe

export function isEditorCapabilityEnabled(name: string): boolean {
  return !(state.get().decision.disabledCapabilities as readonly string[]).includes(name)
}

/** For the note loader. The only way down to a less restricted mode. */
export function setEditorRuntimeDecision(noteId: string | null, decision: EditorRuntimeDecision): void {
  longTasks = []
  change({ noteId, decision })
}

/** Raises the mode and gives the decision that holds afterwards. Never lowers it. */
export function escalateEditorRuntime(mode: EditorRuntimeMode, reason?: EditorRuntimeReason): EditorRuntimeDecision {
  const { noteId, decision } = state.get()
  if (modeRank(mode) < modeRank(decision.mode)) return decision
  const reasons = reason ? [...decision.reasons, reason] : decision.reasons
  change({ noteId, decision: buildEditorRuntimeDecision(mode, reasons, decision.profile) })
  return state.get().decision
}

function change(next: EditorRuntimeState): void {
  state.set(next)
  markPage()
  if (typeof window !== 'undefined') announce('sorna:editor-runtime-change', next)
}

// ---- page markers ----

function inMode(...modes: EditorRuntimeMode[]): string {
  return `:root:is(${modes.map((mode) => `[data-sorna-editor-runtime-mode="${mode}"]`).join(',')}) .ProseMirror`
}

/** Far blocks aren't laid out. The browser holds the text that is read while they get their real heights. */
const styles = `
${inMode('viewport-optimized', 'lightweight-edit')} :is(.resizable-image-wrapper,.code-block-wrapper,table,iframe,video) {
  content-visibility: auto;
  contain-intrinsic-size: auto 240px;
}
${inMode('lightweight-edit')} :is(.code-block-toolbar [data-codeblock-themepicker],.image-node-toolbar,.node-view-floating-toolbar) {
  display: none !important;
}
`

function markPage(): void {
  if (typeof document === 'undefined') return
  if (!document.getElementById(styleId)) {
    const style = document.createElement('style')
    style.id = styleId
    style.textContent = styles
    document.head.append(style)
  }
  const { dataset } = document.documentElement
  dataset.sornaEditorRuntimeMode = state.get().decision.mode
  dataset.sornaEditorRuntimeNote = state.get().noteId ?? ''
  dataset.sornaEditorRuntimeReasons = state.get().decision.reasons.join(',')
}

// ---- long tasks ----

/**
 * Two within five seconds raise a normal note, three more raise it again. Only those count that come with somebody's
 * typing: the page's start, or a busy computer, says nothing about the note.
 */
export function recordLongTasks(durations: readonly number[], now: number): void {
  if (isFarBelowLimits(state.get().decision.profile)) return
  const long = durations.filter((duration) => duration >= minLongTask)
  longTasks = [...longTasks, ...long.map(() => now)].filter((time) => now - time <= maxTaskAge)
  const { mode } = state.get().decision
  const next = mode === 'normal' ? 'viewport-optimized' : mode === 'viewport-optimized' ? 'lightweight-edit' : null
  if (!next || longTasks.length < (mode === 'normal' ? 2 : 3)) return
  longTasks = []
  escalateEditorRuntime(next, 'runtime-long-task')
}

/** Once at start-up: marks the page and listens for long tasks. */
export function startEditorRuntime(): void {
  markPage()
  if (typeof PerformanceObserver === 'undefined') return
  try {
    new PerformanceObserver((list) =>
      recordLongTasks(
        list
          .getEntries()
          .filter(isFromEditing)
          .map(({ duration }) => duration),
        performance.now(),
      ),
    ).observe({ entryTypes: ['longtask'] })
    function noteEdit({ target }: Event): void {
      if ((target as Element | null)?.closest?.('.ProseMirror, .cm-content')) lastEdit = performance.now()
    }
    for (const event of ['keydown', 'beforeinput']) document.addEventListener(event, noteEdit, true)
  } catch {
    // The browser doesn't report long tasks; notes then keep the mode that their size gave them.
  }
}

const isFromEditing = ({ startTime }: { startTime: number }) => startTime - lastEdit <= maxEditAge
