import type { Note } from '@/api/records'
import type { NoteChange } from '@/api/routes/notes'
import { hasOpenConflict } from '../conflicts/records'
import { hasContentFields, hasRemoteChanges, rememberOwnText } from '../mergeBase/ancestry'
import { changeQueue, type OfflineQueueItem } from '../queue/items'
import { type CodedError, makeCodedError } from './codedError'
import type { UpdateNote } from './updateNote'

/** Whether the response confirms the save. The version may stay the same if nothing has changed. */
export function isConfirmedSave(note: Note, payload: NoteChange, version: number): boolean {
  if (isVersionAdvanced(version, note.version)) return true
  const fields = ['title', 'content'] as const
  return note.version === version && fields.every((name) => payload[name] === undefined || payload[name] === note[name])
}

function isVersionAdvanced(base: number, version: unknown): boolean {
  return typeof version === 'number' && Number.isFinite(version) && version > base
}

export function serialQueue(next: UpdateNote): UpdateNote {
  const queue = new NoteUpdateSerialQueue<NoteChange, Note>(
    (noteId, payload, version) => next(noteId, { ...payload, version }),
    mergeSerialPayload,
    isConfirmedSave,
    (note, payload, version) => (hasRemoteChanges(note, payload) ? version : Math.max(version, note.version)),
  )
  /** Changes of the folder, a flag or the trash: sent side by side, an earlier value could arrive last. */
  const otherChanges = new NoteUpdateSerialQueue<NoteChange, Note>(
    async (key, payload) => {
      const noteId = key.slice(0, key.indexOf(' '))
      const note = await next(noteId, payload)
      replaceQueuedValues(noteId, payload)
      return note
    },
    mergeSerialPayload,
    () => true,
    () => 0,
  )
  return async (noteId, payload) => {
    if (!hasContentFields(payload)) {
      // Only changes of the same field wait: a request may hang for up to 30 seconds.
      const key = `${noteId} ${Object.keys(payload)}`
      return (await otherChanges.enqueue({ key, baseVersion: 0, payload })).result
    }
    const { version, ...changes } = payload
    const isSerial = Number.isFinite(version) && !hasOpenConflict(noteId, version)
    if (!isSerial) return next(noteId, payload)
    // The request may be sent after the closing page has stored newer text, which is based on this one.
    if (navigator.onLine !== false) rememberOwnText(noteId, version!, payload)
    return (await queue.enqueue({ key: noteId, baseVersion: version!, payload: changes })).result
  }
}

/** An older value that is still queued, or being sent by the queue, would undo the confirmed one. */
function replaceQueuedValues(noteId: string, confirmed: NoteChange): void {
  const hasOlder = ({ body, ...item }: OfflineQueueItem) =>
    item.noteId === noteId && item.type === 'updateNote' && Object.keys(confirmed).some((name) => name in (body ?? {}))
  changeQueue((items) => {
    if (!items.some(hasOlder)) return null
    return items.map((item) => (hasOlder(item) ? { ...item, body: { ...item.body, ...confirmed } } : item))
  })
}

interface SaveOutcome<Payload, Answer> {
  noteId: string
  baseVersion: number
  /** The payload sent, which may include later ones. */
  payload: Payload
  result: Answer
}

interface Waiter<Payload, Answer> {
  resolve(outcome: SaveOutcome<Payload, Answer>): void
  reject(error: unknown): void
}

interface NoteSaveBatch<Payload, Answer> {
  payload: Payload
  /** The version that the editor showed: it may have received others' text during an older save. */
  version: number
  waiters: Waiter<Payload, Answer>[]
}

interface KeyState<Payload, Answer> {
  confirmedVersion: number
  pending: NoteSaveBatch<Payload, Answer> | null
  isRunning: boolean
}

/**
 * Runs one save of a note at a time, each based on the version that the previous one reached. Saves requested in the
 * meantime are combined into one, and all of their callers get its result.
 */
class NoteUpdateSerialQueue<Payload, Answer extends { version: number }> {
  private readonly states = new Map<string, KeyState<Payload, Answer>>()

  constructor(
    private readonly send: (key: string, payload: Payload, version: number) => Promise<Answer>,
    private readonly mergePayload: (older: Payload, newer: Payload) => Payload,
    private readonly isConfirmed: (result: Answer, payload: Payload, version: number) => boolean,
    private readonly getNextBaseVersion: (result: Answer, payload: Payload, version: number) => number,
  ) {}

  enqueue({
    key,
    baseVersion,
    payload,
  }: {
    key: string
    baseVersion: number
    payload: Payload
  }): Promise<SaveOutcome<Payload, Answer>> {
    const state = this.states.get(key) ?? { confirmedVersion: baseVersion, pending: null, isRunning: false }
    this.states.set(key, state)
    // The note may have been opened again since, with restored text on an older version: use the caller's version.
    if (!state.isRunning) state.confirmedVersion = baseVersion
    return new Promise((resolve, reject) => {
      const waiter = { resolve, reject }
      if (state.pending) {
        state.pending.payload = this.mergePayload(state.pending.payload, payload)
        // A title alone doesn't change the version that the text is based on.
        if ((payload as NoteChange).content !== undefined) state.pending.version = baseVersion
        state.pending.waiters.push(waiter)
      } else state.pending = { payload, version: baseVersion, waiters: [waiter] }
      if (!state.isRunning) void this.drain(key, state)
    })
  }

  getConfirmedVersion(key: string): number | undefined {
    return this.states.get(key)?.confirmedVersion
  }

  private async drain(key: string, state: KeyState<Payload, Answer>): Promise<void> {
    state.isRunning = true
    for (let batch = this.takePending(state); batch; batch = this.takePending(state)) {
      const { payload, version, waiters } = batch
      const baseVersion = Math.max(state.confirmedVersion, version)
      try {
        const result = await this.send(key, payload, baseVersion)
        if (!this.isConfirmed(result, payload, baseVersion)) {
          throw makeCodedError('SAVE_NOT_CONFIRMED', 'Server did not confirm a newer version')
        }
        state.confirmedVersion = this.getNextBaseVersion(result, payload, baseVersion)
        // The next save includes this text: its callers get that result.
        if (state.pending) state.pending.waiters.unshift(...waiters)
        else for (const { resolve } of waiters) resolve({ noteId: key, baseVersion, payload, result })
      } catch (error) {
        // The error applies only to this payload: the next save runs independently.
        if (error && typeof error === 'object') (error as CodedError).saveBaseVersion = baseVersion
        for (const { reject } of waiters) reject(error)
      }
    }
    state.isRunning = false
  }

  private takePending(state: KeyState<Payload, Answer>): NoteSaveBatch<Payload, Answer> | null {
    const batch = state.pending
    state.pending = null
    return batch
  }
}

function mergeSerialPayload(older: NoteChange, newer: NoteChange): NoteChange {
  const definedFields = Object.entries(newer).filter(([name, value]) => name !== 'version' && value !== undefined)
  return { ...older, ...Object.fromEntries(definedFields) }
}
