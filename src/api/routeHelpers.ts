import { t } from '@/i18n'
import { callServer, type ServerCall, toReadableError } from './callServer'
import { folderUnlockHeaders } from './folderUnlock'
import { newIdempotencyKey } from './idempotencyKeys'
import type { SpaceListing } from './listingRecords'
import { isQueuedResponse } from './offlineWrites'
import type { Note } from './records'
import { apiErrorFrom, apiRequest } from './request'
import { getBaseUrl } from './serverAddress'
import { apiServices, type OnSlowResponse } from './services'
import { getCurrentWorkspace, personalWorkspace } from './session'
import { shareSessionHeaders } from './shareSession'
import type { JsonCall, UpdateBody } from './updateBody'

/*
 * Helpers for the files in `routes/`: paths and queries, the workspace of a request, and kinds of request.
 *
 *   getTask: (id: string) => getJson<Task>(route`/tasks/${id}`),
 *   createTask: (task: NewTask) => sendJson<Task>('POST', withQuery('/tasks', workspaceQuery()), task),
 */

interface DirectOptions extends ServerCall {
  /** The message of the error if the response body has no `error`. */
  failure(status: number): string
}

export type DirectJsonOptions = Omit<DirectOptions, 'body' | 'method'> & JsonCall

// ---- paths and queries ----

/** A path whose values are percent-encoded: route`/notes/${id}/headings`. */
export function route(texts: TemplateStringsArray, ...values: (string | number)[]): string {
  return texts.reduce((path, text, index) => path + encodeURIComponent(values[index - 1] ?? '') + text)
}

type QueryValue = string | number | null | undefined

interface AlwaysSent {
  keepEmpty: string
}

/** Adds the query. Leaves out missing and empty values and the number 0; wrap them by `keepEmpty` to send them. */
export function withQuery(path: string, query: Record<string, QueryValue | AlwaysSent>): string {
  const pairs = Object.entries(query).flatMap(([name, value]) => {
    const text = value && typeof value === 'object' ? value.keepEmpty : value ? String(value) : null
    return text === null ? [] : `${encodeURIComponent(name)}=${encodeURIComponent(text)}`
  })
  return pairs.length > 0 ? `${path}?${pairs.join('&')}` : path
}

export const keepEmpty = (value: string | number | boolean): AlwaysSent => ({ keepEmpty: String(value) })

/** Sent unless null or undefined, also 0 and false. */
export function ifDefined(value: string | number | boolean | null | undefined): AlwaysSent | undefined {
  return value === null || value === undefined ? undefined : keepEmpty(value)
}

// The workspace of a request. Without one, the server uses the personal space.

/** The given workspace, by default the current one. Empty for the personal space. */
export function workspaceQuery(workspaceId: string | null = getCurrentWorkspace()): { workspaceId?: string } {
  return workspaceId && workspaceId !== personalWorkspace ? { workspaceId } : {}
}

/** Like `workspaceQuery`, but also sends "personal". */
export const alwaysWorkspaceQuery = (): { workspaceId: string } => ({ workspaceId: getCurrentWorkspace() })

/** Adds the current workspace, unless the record has its own. There, null means the personal space. */
export function withWorkspace<T extends { workspaceId?: string | null }>(record: T): T {
  return record.workspaceId === undefined ? { ...record, ...workspaceQuery() } : record
}

// Requests by `apiRequest`, which most members use: with time limit, offline queue, forced sign-out and strict JSON.

export const getJson = <T>(path: string) => apiRequest<T>(path)

/** Throws if the response isn't a list, as from a proxy or an older server, so that callers keep the list they have. */
export async function getList<T>(path: string): Promise<T[]> {
  const answer = await getJson<T[]>(path)
  if (!Array.isArray(answer)) throw toReadableError(new TypeError('no list'))
  return answer
}

/** For routes that leave out content of locked folders. Includes folders that were unlocked in this tab. */
export const getJsonWithFolderUnlock = <T>(path: string) => apiRequest<T>(path, { headers: folderUnlockHeaders() })

export function sendJson<T>(method: 'POST' | 'DELETE', path: string, body?: object, sudoToken?: string): Promise<T>
export function sendJson<T>(method: 'PUT' | 'PATCH', path: string, body?: UpdateBody, sudoToken?: string): Promise<T>
export function sendJson<T>(method: string, path: string, body?: object, sudoToken?: string): Promise<T> {
  return apiRequest<T>(path, { method, body: body && JSON.stringify(body), sudoToken })
}

/** For a POST such as a backup: each call runs, even if an equal one before it got no response. */
export const postEachTime = <T>(path: string, body?: object, sudoToken?: string): Promise<T> =>
  apiRequest<T>(path, { method: 'POST', body: body && JSON.stringify(body), sudoToken, headers: newIdempotencyKey() })

/** Reads from the local store if the server can't be reached. Without a local store, only from the server. */
export function readNetworkFirst<T>(
  network: () => Promise<T>,
  local: () => Promise<T>,
  onSlowResponse?: OnSlowResponse<T>,
): Promise<T> {
  return apiServices().readWithOfflineFallback?.(network, local, { onSlowResponse }) ?? network()
}

/** null for other than the open workspace, or if the server has no listing: then load notes and folders separately. */
export async function readCurrentSpaceListing(workspaceId: string): Promise<SpaceListing | null> {
  if (workspaceId !== getCurrentWorkspace()) return null
  return (await apiServices().readSpaceListing?.(workspaceId)) ?? null
}

/** Stores a note for offline reading, without waiting for it. */
export function cacheNoteAnswer(note: Note): Note {
  // The queue has updated the local copy already.
  if (note?.userId && !isQueuedResponse(note)) {
    apiServices()
      .cacheNoteContent?.(note)
      .catch(() => {})
  }
  return note
}

// Requests by `callServer`, without time limit, offline queue and forced sign-out.

/** Throws an `ApiError` with the `code` and `currentVersion` of a failed response. */
export function directRequest<T>(path: string, { failure, ...call }: DirectOptions): Promise<T> {
  return callServer(getBaseUrl() + path, call, async (response) => {
    if (!response.ok) throw await readErrorResponse(response, failure)
    return response.json()
  })
}

export async function readErrorResponse(response: Response, failure: DirectOptions['failure']): Promise<Error> {
  const body: unknown = await response.json().catch(() => ({}))
  return apiErrorFrom(response.status, body, failure(response.status))
}

/** Sends no token. The caller checks the status. */
export function fetchPublic(path: string, call?: ServerCall): Promise<Response> {
  return callServer(getBaseUrl() + path, { ...call, token: null }, (response) => response)
}

type FormPart = [name: string, value: File | Blob | string | null | undefined]

/** Sends the parts as a multipart form, in this order and without empty ones. An empty `sudoToken` is sent, too. */
export function sendForm<T>(
  path: string,
  parts: readonly FormPart[],
  {
    sudoToken,
    ...options
  }: Pick<DirectOptions, 'failure' | 'credentials' | 'timeout' | 'isStoredLocally' | 'signal'> & { sudoToken?: string },
): Promise<T> {
  const body = new FormData()
  for (const [name, value] of parts) if (value) body.append(name, value)
  const headers = sudoToken === undefined ? undefined : { 'X-Sudo-Token': sudoToken }
  return directRequest<T>(path, { method: 'POST', headers, body, ...options })
}

/** Sends JSON, with the user's token unless `token` is set. */
export function directJson<T>(path: string, { body, headers, ...call }: DirectJsonOptions): Promise<T> {
  const ownHeaders = { ...(body && { 'Content-Type': 'application/json' }), ...headers }
  return directRequest<T>(path, { ...call, headers: ownHeaders, body: body && JSON.stringify(body) })
}

/** Milliseconds. Guest pages have no offline detection, and a page that waits for a dead connection saves nothing. */
export const guestTimeout = 30_000

/** Sends the access token of a share link, never the user's token. */
export function guestRequest<T>(
  path: string,
  { accessToken, ...options }: DirectJsonOptions & { accessToken?: string },
): Promise<T> {
  const headers = Object.fromEntries(shareSessionHeaders())
  return directJson<T>(path, { timeout: guestTimeout, ...options, headers, token: accessToken || null })
}

// Messages for failed responses without an `error`.

export const requestFailed = (status: number) => t('api.failed.request', { status })

export const httpFailure = (status: number) => `HTTP ${status}`
