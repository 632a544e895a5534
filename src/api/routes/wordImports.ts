import type { Note } from '../records'
import { type DirectJsonOptions, directJson, httpFailure, route, workspaceQuery } from '../routeHelpers'
import type { NewNote, NoteChange } from './notes'

type Call = Pick<DirectJsonOptions, 'signal' | 'timeout'>

/** The note of a Word document, straight to the server: an import that can't reach it fails, and never waits in the queue. */
export const importedNote = {
  create: (note: NewNote, call: Call) => ask<Note>('POST', '/notes', call, { ...workspaceQuery(), ...note }),
  update: (id: string, changes: NoteChange, call: Call) => ask<Note>('PUT', route`/notes/${id}`, call, changes),
  read: (id: string, call: Call) => ask<Note>('GET', route`/notes/${id}`, call),
  remove: (id: string, call: Call) => ask<unknown>('DELETE', route`/notes/${id}`, call),
}

function ask<T>(method: string, path: string, call: Call, body?: object): Promise<T> {
  return directJson<T>(path, { ...call, method, body, credentials: 'include', failure: httpFailure })
}
