import { parseAddress, registerSignedAttachmentUrls } from './attachmentAccess'
import { callServer, type ServerCall, toReadableError } from './callServer'
import { directJson, requestFailed, route, withQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'

const askTimeout = 10_000

/** A file from an address that loads by itself, as `resolveAttachmentUrl` gives it, or one that lies beside the page. */
export async function fetchFile(address: string | URL, request?: RequestInit): Promise<Response> {
  const response = await fetchReadably(address, request)
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return response
}

/** Fails in words for people. */
async function fetchReadably(address: string | URL, request?: RequestInit): Promise<Response> {
  try {
    return await fetch(address, request)
  } catch (error) {
    throw request?.signal?.aborted ? error : toReadableError(error)
  }
}

type FileCall = Pick<ServerCall, 'credentials' | 'timeout'>

/**
 * A file with the rights of whoever is signed in. Only our own server learns who asks: others get nothing to know us by, and
 * refuse it where they are open to all. `read` judges the answer.
 */
export async function fetchFileAsUser<T>(
  address: string,
  call: FileCall,
  read: (response: Response) => T | Promise<T>,
): Promise<T> {
  const url = parseAddress(address)
  // A file that this page holds has the page's origin, too.
  const isOwn = url?.protocol !== 'blob:' && url?.origin === parseAddress(getBaseUrl())?.origin
  if (isOwn) return callServer(address, call, read)
  const signal = call.timeout ? AbortSignal.timeout(call.timeout) : undefined
  return read(await fetchReadably(address, { credentials: 'omit', signal }))
}

/** Whether whoever is signed in may open a stored file where it lies. null: nobody could say. */
export function mayReadFile(id: string): Promise<boolean | null> {
  const address = getBaseUrl() + route`/attachments/${id}`
  return callServer(
    address,
    { method: 'HEAD', timeout: askTimeout },
    ({ status }) => ![403, 404].includes(status),
  ).catch(() => null)
}

/** The right to see a note's files, for pages on which that note isn't open. */
export async function loadSignedAttachmentUrls(noteId: string): Promise<void> {
  const path = withQuery('/attachments/access/urls', { noteId })
  const { urls } = await directJson<{ urls: Record<string, string> }>(path, { failure: requestFailed })
  registerSignedAttachmentUrls(urls)
}
