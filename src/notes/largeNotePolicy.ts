import type { ContentFormat, Note } from '@/api/records'
import {
  decideEditorRuntime,
  type EditorRuntimeDecision,
  escalateEditorRuntime,
  isFarBeyondMode,
  setEditorRuntimeDecision,
} from '@/content/runtime'
import { buildEditorRuntimeDecision } from '@/content/runtime/decideEditorRuntime'

/* Shows rich-text notes that are too large for the editor as read-only plain text. Their content isn't changed. */

/** A note in the store. The additional fields are never sent to the server. */
interface OpenedNote extends Note {
  __sornaLargeRichTextSafeMode?: boolean
  __sornaEditorRuntimeDecision?: EditorRuntimeDecision
}

type MaybeNote = Note | null | undefined

interface PolicyOptions {
  isInSecondPane?: boolean
  shownNote?: Note
}

const maxCached = 32
/** Least recently used first. */
const runtimeDecisionCache = new Map<string, { fingerprint: string; decision: EditorRuntimeDecision }>()

export function isLargeRichTextSafeMode(note: MaybeNote): boolean {
  return !!(note as OpenedNote | null | undefined)?.__sornaLargeRichTextSafeMode
}

/** The stored format, even in safe mode. */
export const getOriginalContentFormat = (note: MaybeNote) => note?.contentFormat

export function getNoteRuntimeDecision(note: MaybeNote): EditorRuntimeDecision | null {
  if (!note) return null
  const { __sornaEditorRuntimeDecision: attached } = note as OpenedNote
  return attached ?? getCachedRuntimeDecision(note, getOriginalContentFormat(note) ?? 'tiptap-json')
}

/** Doesn't change the content. A note in the second pane can only make the page's runtime mode more restrictive. */
export function applyLargeRichTextPolicy(note: Note, { isInSecondPane = false, shownNote }: PolicyOptions = {}): Note {
  const format = getOriginalContentFormat(note) ?? 'tiptap-json'
  const decision = keepEditable(getCachedRuntimeDecision(note, format), note, shownNote)
  if (!isInSecondPane) setEditorRuntimeDecision(note.id, decision)
  else if (decision.mode !== 'emergency-readonly') escalateEditorRuntime(decision.mode)
  if (format !== 'markdown' && decision.mode === 'emergency-readonly') {
    const opened: OpenedNote = {
      ...note,
      __sornaLargeRichTextSafeMode: true,
      __sornaEditorRuntimeDecision: decision,
    }
    return opened
  }
  if (isLargeRichTextSafeMode(note)) {
    const { __sornaLargeRichTextSafeMode, ...plain } = note as OpenedNote
    const opened: OpenedNote = { ...plain, __sornaEditorRuntimeDecision: decision }
    return opened
  }
  if (decision.mode === 'normal') return note
  const opened: OpenedNote = { ...note, __sornaEditorRuntimeDecision: decision }
  return opened
}

/** An open note stays editable while others make it longer, until it is far beyond the limit. */
function keepEditable(decision: EditorRuntimeDecision, note: Note, shownNote: MaybeNote): EditorRuntimeDecision {
  const { mode, reasons, profile } = decision
  const isInEditor = shownNote && shownNote.contentFormat === note.contentFormat && !isLargeRichTextSafeMode(shownNote)
  if (mode !== 'emergency-readonly' || !isInEditor || isFarBeyondMode('lightweight-edit', profile)) return decision
  return buildEditorRuntimeDecision('lightweight-edit', reasons, profile)
}

/** The decision reads the whole text, so it is cached for unchanged notes. */
export function getCachedRuntimeDecision(note: Note, format: ContentFormat): EditorRuntimeDecision {
  const fingerprint = runtimeDecisionFingerprint(note, format)
  const cached = runtimeDecisionCache.get(note.id)
  const decision =
    cached?.fingerprint === fingerprint
      ? cached.decision
      : decideEditorRuntime({ content: note.content, contentText: note.contentText, contentFormat: format })
  runtimeDecisionCache.delete(note.id)
  runtimeDecisionCache.set(note.id, { fingerprint, decision })
  if (runtimeDecisionCache.size > maxCached) {
    for (const oldest of runtimeDecisionCache.keys()) {
      runtimeDecisionCache.delete(oldest)
      break
    }
  }
  return decision
}

function runtimeDecisionFingerprint(note: Note, format: ContentFormat): string {
  const content = note.content ?? ''
  const lengths = [content.length, (note.contentText ?? '').length]
  const ends = [content.slice(0, 64), content.length > 64 ? content.slice(-64) : '']
  return [note.version, note.updatedAt, format, ...lengths, ...ends].join('|')
}
