import { parseAddress, registerSignedAttachmentUrls } from './attachmentAccess'
import { callServer, type ServerCall, toReadableError } from './callServer'
import { directJson, requestFailed, route, withQuery } from './routeHelpers'
import { getBaseUrl } from './serverAddress'

const accessCheckTimeout = 10_000

/** Fetches a URL that needs no token: one from `resolveAttachmentUrl`, or a file of the application. */
export async function fetchFile(address: string | URL, request?: RequestInit): Promise<Response> {
  const response = await fetchWithReadableError(address, request)
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return response
}

async function fetchWithReadableError(address: string | URL, request?: RequestInit): Promise<Response> {
  try {
    return await fetch(address, request)
  } catch (error) {
    throw request?.signal?.aborted ? error : toReadableError(error)
  }
}

type FileCall = Pick<ServerCall, 'credentials' | 'timeout'>

/** Fetches a file. Only our own server receives the user's token and cookies. `read` checks the response. */
export async function fetchFileAsUser<T>(
  address: string,
  call: FileCall,
  read: (response: Response) => T | Promise<T>,
): Promise<T> {
  const url = parseAddress(address)
  // Blob URLs have the page's origin, too.
  const isOwnServer = url?.protocol !== 'blob:' && url?.origin === parseAddress(getBaseUrl())?.origin
  if (isOwnServer) return callServer(address, call, read)
  const signal = call.timeout ? AbortSignal.timeout(call.timeout) : undefined
  return read(await fetchWithReadableError(address, { credentials: 'omit', signal }))
}

/** Whether the user may open a stored file. null if the server can't be reached. */
export function mayReadFile(id: string): Promise<boolean | null> {
  const address = getBaseUrl() + route`/attachments/${id}`
  return callServer(
    address,
    { method: 'HEAD', timeout: accessCheckTimeout },
    ({ status }) => ![403, 404].includes(status),
  ).catch(() => null)
}

/** Registers the signed URLs of a note's files, for pages that show them without opening the note. */
export async function loadSignedAttachmentUrls(noteId: string): Promise<void> {
  const path = withQuery('/attachments/access/urls', { noteId })
  const { urls } = await directJson<{ urls: Record<string, string> }>(path, { failure: requestFailed })
  registerSignedAttachmentUrls(urls)
}
