import type { Note } from '../records'
import { type DirectJsonOptions, directJson, httpFailure, route, workspaceQuery } from '../routeHelpers'
import { type JsonCall, type JsonRequestArguments, withBase } from '../updateBody'
import type { NewNote, NoteChange } from './notes'

type Call = Pick<DirectJsonOptions, 'signal' | 'timeout'>

/** Requests for the import of a Word document. They are never queued: without the server, the import fails. */
export const importedNoteRequests = {
  create: (note: NewNote, call: Call) => sendRequest<Note>(call, '/notes', 'POST', { ...workspaceQuery(), ...note }),
  update: (id: string, changes: NoteChange, call: Call) =>
    sendRequest<Note>(call, route`/notes/${id}`, 'PUT', withBase(changes, 'version')),
  read: (id: string, call: Call) => sendRequest<Note>(call, route`/notes/${id}`),
  remove: (id: string, call: Call) => sendRequest<unknown>(call, route`/notes/${id}`, 'DELETE'),
}

function sendRequest<T>(call: Call, path: string, ...[method, body]: JsonRequestArguments): Promise<T> {
  return directJson<T>(path, {
    ...call,
    ...({ method, body } as JsonCall),
    credentials: 'include',
    failure: httpFailure,
  })
}
