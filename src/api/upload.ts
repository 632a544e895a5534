import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { callServer, isAbort, type ServerRequest, toReadableError } from './callServer'
import { classifyFailure } from './failures'
import { parseBody } from './plainRequest'

export type UploadErrorCode = 'HTTP_ERROR' | 'UPLOAD_TIMEOUT' | 'UPLOAD_ABORTED' | 'NETWORK_ERROR' | 'OFFLINE'

interface UploadErrorDetails {
  code: UploadErrorCode
  status?: number
  retryable?: boolean
  cause?: unknown
}

export class UploadRequestError extends Error {
  override readonly name = 'UploadRequestError'
  code: UploadErrorCode
  /** Only for HTTP_ERROR. */
  status?: number
  /** The same upload may succeed when it is tried again. */
  retryable: boolean

  constructor(message: string, { code, status, retryable = true, cause }: UploadErrorDetails) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.status = status
    this.retryable = retryable
  }
}

interface UploadOptions {
  timeout: number
  timeoutMessage: string
  /** Begins the message of a failing answer that says nothing itself. */
  httpErrorMessage: string
}

/** Sends one upload to an absolute address. Every failure is an `UploadRequestError`. */
export async function uploadWithTimeout<T>(
  url: string,
  request: ServerRequest,
  { timeout, timeoutMessage, httpErrorMessage }: UploadOptions,
): Promise<T> {
  const isCancelled = () => !!request.signal?.aborted
  try {
    request.signal?.throwIfAborted()
    return await callServer(url, { ...request, timeout }, async (response) => {
      const body = parseBody(await response.text())
      if (!response.ok) throw refusedUpload(response.status, body, httpErrorMessage)
      return body as T
    })
  } catch (error) {
    if (error instanceof UploadRequestError) throw error
    if (isCancelled()) throw new UploadRequestError(t('api.uploadCancelled'), { code: 'UPLOAD_ABORTED', cause: error })
    if (isAbort(error)) throw new UploadRequestError(timeoutMessage, { code: 'UPLOAD_TIMEOUT', cause: error })
    throw new UploadRequestError(networkMessage(error), { code: 'NETWORK_ERROR', cause: error })
  }
}

function refusedUpload(status: number, body: unknown, prefix: string): UploadRequestError {
  const { error, message } = body && typeof body === 'object' ? (body as Record<string, unknown>) : {}
  const text = [
    error,
    message,
    // Our own server says why.
    status === 413 && t('api.proxyLimit'),
    typeof body === 'string' && body.slice(0, 240),
  ].find((candidate): candidate is string => typeof candidate === 'string' && candidate.trim() !== '')
  return new UploadRequestError(text ?? `${prefix}: HTTP ${status}`, {
    code: 'HTTP_ERROR',
    status,
    retryable: status !== 401 && classifyFailure({ status }) !== 'rejected',
  })
}

const networkMessage = (error: unknown) => messageOf(toReadableError(error), t('api.noNetwork'))

export function describeUploadError(error: unknown): Pick<UploadRequestError, 'code' | 'retryable' | 'message'> {
  if (error instanceof UploadRequestError) {
    const { code, retryable, message } = error
    return { code, retryable, message }
  }
  return { code: 'NETWORK_ERROR', retryable: true, message: networkMessage(error) }
}

/** 20 seconds, and a second more for each 32 kB: a phone out in the country sends no more, and its photos arrive too. */
export const uploadTimeout = (file: Blob) => 20_000 + Math.ceil(file.size / 32_000) * 1000

/** For files that nobody keeps for another try: a late answer is better than none. */
export const patientTimeout = (file: Blob) => 100_000 + uploadTimeout(file)

/** The desktop shell's own server runs on this machine and takes uploads without any network. */
export function isDesktopLocalServer(serverAddress: string, isDesktop: boolean): boolean {
  return isDesktop && (serverAddress === '' || isThisMachine(serverAddress))
}

/** Wider than the test for server addresses: every name under which a server on this machine answers. */
function isThisMachine(address: string): boolean {
  try {
    const host = new URL(address).hostname.toLowerCase()
    return ['localhost', '0.0.0.0', '::1', '[::1]'].includes(host) || host.startsWith('127.')
  } catch {
    return false
  }
}

/** Only a plain "offline" refuses: not every platform knows. */
export function shouldRefuseOfflineUpload(online: boolean | undefined, isDesktopLocal: boolean): boolean {
  return online === false && !isDesktopLocal
}
