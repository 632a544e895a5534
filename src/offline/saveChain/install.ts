/*
 * Wraps the API's note update in a chain of guards, and its note creation in a trace. Each pass of
 * the loop wraps what `api.updateNote` holds at that moment, so a call enters through the last
 * guard of the list and works inwards to the first.
 */
import { type Api, api } from '@/api/client'
import { wrapApiMember } from '@/api/middleware'
import { isQueuedResponse } from '@/api/offlineWrites'
import { traceStep } from '../trace'
import { responseGuard } from './response'
import { syncSafety } from './safety'
import { serialQueue } from './serialQueue'
import { titleSync, watchTitles } from './titleSync'
import type { UpdateNote } from './updateNote'

/** Innermost first: each guard wraps the one before. Later layers may still replace `api.updateNote`. */
const guards: [flag: string, guard: (next: UpdateNote) => UpdateNote][] = [
  ['__SORNA_NOTE_SYNC_SAFETY_V1__', syncSafety],
  ['__SORNA_NOTE_UPDATE_RESPONSE_GUARD_V1__', responseGuard],
  ['__SORNA_NOTE_UPDATE_SERIAL_QUEUE_V1__', serialQueue],
  ['__sornaKnowledgeTreeTitleSyncBridgeInstalled', titleSync],
]

/** Traces created notes, to find the cause of duplicate ones. */
function traceNewNotes(next: Api['createNote']): Api['createNote'] {
  return async (...args) => {
    const note = await next(...args)
    // A queued response means that the note only waits to be sent, so it isn't traced as made.
    if (!isQueuedResponse(note)) traceStep(note.id, 'note.made', { server: note })
    return note
  }
}

export function installSaveChain(): void {
  const page = window as unknown as Record<string, unknown>
  for (const [flag, guard] of guards) {
    // The flag of `titleSync` is kept on the `api` object, those of the other guards on the
    // window.
    const holder = guard === titleSync ? (api as unknown as Record<string, unknown>) : page
    // Without this check, a second call would wrap `api.updateNote` in the same guard again.
    if (holder[flag]) continue
    Object.defineProperty(holder, flag, { value: true, configurable: true })
    if (guard === titleSync) watchTitles(api)
    api.updateNote = guard(api.updateNote)
  }
  wrapApiMember(api, 'createNote', traceNewNotes)
}
