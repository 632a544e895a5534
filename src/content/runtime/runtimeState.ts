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

/** The note loader sets the mode of the open note. Afterwards, it only becomes more restrictive if the page is slow. */
interface EditorRuntimeState {
  readonly noteId: string | null
  readonly decision: EditorRuntimeDecision
}

const minLongTask = 200 // ms
const maxTaskAge = 5000 // ms
const styleId = 'sorna-editor-runtime-style'
const maxEditAge = 1000 // ms

const state = createObservableValue<EditorRuntimeState>({
  noteId: null,
  decision: buildEditorRuntimeDecision('normal', [], profileContent('')),
})

let longTaskTimes: number[] = []
let lastEdit = Number.NEGATIVE_INFINITY
export const getEditorRuntimeState = state.get

export const getEditorRuntimeDecision = () => state.get().decision

export const subscribeEditorRuntime = state.subscribe

export function isEditorCapabilityEnabled(name: string): boolean {
  return !(state.get().decision.disabledCapabilities as readonly string[]).includes(name)
}

/** For the note loader. Only this function can lower the mode. */
export function setEditorRuntimeDecision(noteId: string | null, decision: EditorRuntimeDecision): void {
  longTaskTimes = []
  updateState({ noteId, decision })
}

/** Raises the mode, never lowers it. Returns the current decision. */
export function escalateEditorRuntime(mode: EditorRuntimeMode, reason?: EditorRuntimeReason): EditorRuntimeDecision {
  const { noteId, decision } = state.get()
  if (modeRank(mode) < modeRank(decision.mode)) return decision
  const reasons = reason ? [...decision.reasons, reason] : decision.reasons
  updateState({ noteId, decision: buildEditorRuntimeDecision(mode, reasons, decision.profile) })
  return state.get().decision
}

function updateState(next: EditorRuntimeState): void {
  state.set(next)
  updatePageMarkers()
  if (typeof window !== 'undefined') announce('sorna:editor-runtime-change', next)
}

// ---- page markers ----

function editorSelectorIn(...modes: EditorRuntimeMode[]): string {
  return `:root:is(${modes.map((mode) => `[data-sorna-editor-runtime-mode="${mode}"]`).join(',')}) .ProseMirror`
}

/**
 * Scroll anchoring keeps the visible text in place when blocks outside the viewport get their real height, except in
 * Firefox. Pictures are left out, since the text would jump at each of them.
 */
const styles = `
${editorSelectorIn('viewport-optimized', 'lightweight-edit')} :is(.code-block-wrapper,table,iframe,video) {
  content-visibility: auto;
  contain-intrinsic-size: auto 240px;
}
${editorSelectorIn('lightweight-edit')} :is(.code-block-toolbar [data-codeblock-themepicker],.image-node-toolbar,.node-view-floating-toolbar) {
  display: none !important;
}
`

function updatePageMarkers(): void {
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
 * Two long tasks within five seconds raise a normal note's mode, three more raise it again. Only tasks up to one second
 * after an edit count: page load and a busy computer say nothing about the note.
 */
export function recordLongTasks(durations: readonly number[], now: number): void {
  if (isFarBelowLimits(state.get().decision.profile)) return
  const long = durations.filter((duration) => duration >= minLongTask)
  longTaskTimes = [...longTaskTimes, ...long.map(() => now)].filter((time) => now - time <= maxTaskAge)
  const { mode } = state.get().decision
  const next = mode === 'normal' ? 'viewport-optimized' : mode === 'viewport-optimized' ? 'lightweight-edit' : null
  if (!next || longTaskTimes.length < (mode === 'normal' ? 2 : 3)) return
  longTaskTimes = []
  escalateEditorRuntime(next, 'runtime-long-task')
}

/** Call once at start-up. */
export function startEditorRuntime(): void {
  updatePageMarkers()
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
    function recordEdit({ target }: Event): void {
      if ((target as Element | null)?.closest?.('.ProseMirror, .cm-content')) lastEdit = performance.now()
    }
    for (const event of ['keydown', 'beforeinput']) document.addEventListener(event, recordEdit, true)
  } catch {
    // This browser doesn't report long tasks. Notes keep the mode that their size determines.
  }
}

const isFromEditing = ({ startTime }: { startTime: number }) => startTime - lastEdit <= maxEditAge
