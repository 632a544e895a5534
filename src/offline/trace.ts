import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { pageId } from './device/page'
import { getOfflineScope } from './device/scope'
import { contentFingerprint } from './mergeBase/snapshots'
import type { Rule } from './rules'

/*
 * Records how each note's text was processed, to find the rule responsible for missing or duplicated text. Users can
 * save it with the diagnostics. It contains no text, only fingerprints, which identify a text across steps.
 */

/** Texts are replaced by their fingerprints; values that already are fingerprints stay. */
interface TracedText {
  version?: number | undefined
  title?: unknown
  content?: unknown
}

/** Strings are codes or ids, and never text written by users. */
type Facts = Record<string, TracedText | string | number | boolean | null | undefined>

interface Step {
  noteId: string
  scope: string
  line: string
}

interface TraceSchema extends DBSchema {
  steps: { key: number; value: Step; indexes: { 'by-note': string } }
}

const maxStepsPerNote = 200
/** Number of steps allowed beyond the limit, so that not every step has to delete one. */
const slack = 50
/** For all notes together: a few megabytes. */
const maxSteps = 20_000
const fingerprintPattern = /^\d+:[0-9a-f]{8}$/
let pendingSteps: Step[] = []
let writing: Promise<void> | null = null
let opening: Promise<IDBPDatabase<TraceSchema>> | null = null

/** `facts` contains the texts involved: `traceStep(id, 'save.sent', { own: payload, server: note })`. */
export function traceStep(noteId: string, rule: Rule, facts: Facts = {}): void {
  try {
    const details = Object.entries(facts).flatMap(([name, fact]) => describe(name, fact))
    const line = [new Date().toISOString(), pageId.slice(0, 4), rule, ...details].join(' ')
    pendingSteps.push({ noteId, scope: getOfflineScope(), line })
    writing ??= writePendingSteps()
  } catch (error) {
    console.warn('[offline] step not traced:', error)
  }
}

function describe(name: string, fact: Facts[string]): string[] {
  if (fact === undefined || fact === null) return []
  if (typeof fact !== 'object') return [`${name}=${toToken(fact)}`]
  const { version, title, content } = fact
  const parts = [
    version === undefined ? '' : `v${Number(version)}`,
    typeof title === 'string' ? `title:${toFingerprint(title)}` : '',
    typeof content === 'string' ? `text:${toFingerprint(content)}` : '',
  ]
  return [`${name}=${parts.filter(Boolean).join(',') || '-'}`]
}

/** Limits length and characters: a code may come from a proxy, and contain anything. */
const toToken = (fact: unknown) =>
  String(fact)
    .slice(0, 60)
    .replace(/[^\w.-]+/g, '_')

const toFingerprint = (text: string) => (fingerprintPattern.test(text) ? text : contentFingerprint(text))

async function writePendingSteps(): Promise<void> {
  try {
    while (pendingSteps.length > 0) {
      const db = await openTrace()
      const steps = pendingSteps
      pendingSteps = []
      const { store, done } = db.transaction('steps', 'readwrite', { durability: 'relaxed' })
      const keys = await Promise.all(steps.map((step) => store.add(step)))
      const newest = Math.max(...keys)
      if (newest > maxSteps) void store.delete(IDBKeyRange.upperBound(newest - maxSteps))
      for (const noteId of new Set(steps.map((step) => step.noteId))) {
        const noteKeys = await store.index('by-note').getAllKeys(noteId)
        if (noteKeys.length <= maxStepsPerNote + slack) continue
        for (const key of noteKeys.slice(0, -maxStepsPerNote)) void store.delete(key)
      }
      await done
    }
  } catch (error) {
    // Losing trace steps is harmless: the texts are stored elsewhere.
    pendingSteps = []
    console.warn('[offline] steps not traced:', error)
  } finally {
    writing = null
  }
}

function openTrace(): Promise<IDBPDatabase<TraceSchema>> {
  function resetOpening(): void {
    opening = null
  }
  opening ??= openDB<TraceSchema>('sorna-trace', 1, {
    upgrade: (db) => void db.createObjectStore('steps', { autoIncrement: true }).createIndex('by-note', 'noteId'),
    terminated: resetOpening,
  })
  opening.catch(resetOpening)
  return opening
}

/** Returns the steps of all windows and earlier sessions by note id, oldest first. */
export async function readTrace(): Promise<Record<string, string[]>> {
  const byNote: Record<string, string[]> = {}
  try {
    await writing
    const scope = getOfflineScope()
    for (const step of await (await openTrace()).getAll('steps')) {
      if (step.scope !== scope) continue
      byNote[step.noteId] ??= []
      byNote[step.noteId]!.push(step.line)
    }
  } catch (error) {
    console.warn('[offline] trace not read:', error)
  }
  return Object.fromEntries(Object.entries(byNote).map(([noteId, lines]) => [noteId, lines.slice(-maxStepsPerNote)]))
}

export async function forgetTrace(scope: string): Promise<void> {
  const { store, done } = (await openTrace()).transaction('steps', 'readwrite')
  for (let cursor = await store.openCursor(); cursor; cursor = await cursor.continue()) {
    if (cursor.value.scope === scope) await cursor.delete()
  }
  await done
}
