import type { Note } from '@/api/records'
import type { NoteChange } from '@/api/routes/notes'
import { hasOpenConflict } from '../conflicts/records'
import { hasContentFields, hasRemoteChanges, rememberOwnText } from '../mergeBase/ancestry'
import { type CodedError, makeCodedError } from './codedError'
import type { UpdateNote } from './updateNote'

/** A save that changes nothing may leave the version as it is. */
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
  return async (noteId, payload) => {
    const { version, ...changes } = payload
    const isSerial = hasContentFields(payload) && Number.isFinite(version) && !hasOpenConflict(noteId, version)
    if (!isSerial) return next(noteId, payload)
    // It may leave after the page has kept its last words for the next one, and those have grown from it.
    if (navigator.onLine !== false) rememberOwnText(noteId, version!, payload)
    return (await queue.enqueue({ key: noteId, baseVersion: version!, payload: changes })).result
  }
}

interface SaveOutcome<Payload, Answer> {
  noteId: string
  /** The version sent. */
  baseVersion: number
  /** The payload sent: later ones may have joined. */
  payload: Payload
  result: Answer
}

interface Waiter<Payload, Answer> {
  resolve(outcome: SaveOutcome<Payload, Answer>): void
  reject(error: unknown): void
}

interface NoteSaveBatch<Payload, Answer> {
  payload: Payload
  /** What its writer knew: others' text may have come on screen while an older save was on its way. */
  version: number
  waiters: Waiter<Payload, Answer>[]
}

interface KeyState<Payload, Answer> {
  confirmedVersion: number
  pending: NoteSaveBatch<Payload, Answer> | null
  isRunning: boolean
}

/**
 * One save of a note at a time, each on the version that the one before reached. Saves that come meanwhile join into one
 * follower, and all their callers get its result.
 */
class NoteUpdateSerialQueue<Payload, Answer extends { version: number }> {
  private readonly states = new Map<string, KeyState<Payload, Answer>>()

  constructor(
    private readonly send: (key: string, payload: Payload, version: number) => Promise<Answer>,
    private readonly mergePayload: (older: Payload, newer: Payload) => Payload = (_older, newer) => newer,
    private readonly isConfirmed: (result: Answer, payload: Payload, version: number) => boolean = (
      result,
      _payload,
      version,
    ) => isVersionAdvanced(version, result.version),
    /** The version that the next payload may be sent on. */
    private readonly reach: (result: Answer, payload: Payload, version: number) => number = (
      result,
      _payload,
      version,
    ) => Math.max(version, result.version),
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
    // An idle note may have been opened again since, with a restored text on an older version: its caller knows best.
    if (!state.isRunning) state.confirmedVersion = baseVersion
    return new Promise((resolve, reject) => {
      const waiter = { resolve, reject }
      if (state.pending) {
        state.pending.payload = this.mergePayload(state.pending.payload, payload)
        // A name alone says nothing about the text.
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
        state.confirmedVersion = this.reach(result, payload, baseVersion)
        // The follower holds this text too: one answer for all.
        if (state.pending) state.pending.waiters.unshift(...waiters)
        else for (const { resolve } of waiters) resolve({ noteId: key, baseVersion, payload, result })
      } catch (error) {
        // The follower goes its own way: "queued" or "refused" was said about this payload, not about its own.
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
  const given = Object.entries(newer).filter(([name, value]) => name !== 'version' && value !== undefined)
  return { ...older, ...Object.fromEntries(given) }
}
