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
  /** Whether another attempt may succeed. Nothing retries by itself. */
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
  /** Start of the message if the response has none. */
  httpErrorMessage: string
}

let runningUploads = 0

/** While true, leaving the page would lose a file. */
export const isUploading = () => runningUploads > 0

/** Sends an upload to an absolute URL. Throws only `UploadRequestError`. */
export async function uploadWithTimeout<T>(
  url: string,
  request: ServerRequest,
  { timeout, timeoutMessage, httpErrorMessage }: UploadOptions,
): Promise<T> {
  const isCancelled = () => !!request.signal?.aborted
  runningUploads += 1
  try {
    request.signal?.throwIfAborted()
    return await callServer(url, { ...request, timeout }, async (response) => {
      const body = parseBody(await response.text())
      if (!response.ok) throw toUploadError(response.status, body, httpErrorMessage)
      return body as T
    })
  } catch (error) {
    if (error instanceof UploadRequestError) throw error
    if (isCancelled()) throw new UploadRequestError(t('api.uploadCancelled'), { code: 'UPLOAD_ABORTED', cause: error })
    if (isAbort(error)) throw new UploadRequestError(timeoutMessage, { code: 'UPLOAD_TIMEOUT', cause: error })
    throw new UploadRequestError(networkMessage(error), { code: 'NETWORK_ERROR', cause: error })
  } finally {
    runningUploads -= 1
  }
}

function toUploadError(status: number, body: unknown, prefix: string): UploadRequestError {
  const { error, message } = body && typeof body === 'object' ? (body as Record<string, unknown>) : {}
  const text = [
    error,
    message,
    // Our server always gives a reason: a bare 413 comes from a proxy.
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

/** Milliseconds: 20 seconds plus one for each 32 kB, the speed of a slow mobile connection. */
export const uploadTimeout = (file: Blob) => 20_000 + Math.ceil(file.size / 32_000) * 1000

/** Milliseconds for uploads that can't be retried later. */
export const longUploadTimeout = (file: Blob) => 100_000 + uploadTimeout(file)

/** The server of the desktop app runs on this device and accepts uploads without a network. */
export function isDesktopLocalServer(serverAddress: string, isDesktop: boolean): boolean {
  return isDesktop && (serverAddress === '' || isThisMachine(serverAddress))
}

function isThisMachine(address: string): boolean {
  try {
    const host = new URL(address).hostname.toLowerCase()
    return ['localhost', '0.0.0.0', '::1', '[::1]'].includes(host) || host.startsWith('127.')
  } catch {
    return false
  }
}

/** undefined, on platforms that don't know, allows the upload. */
export function shouldRefuseOfflineUpload(online: boolean | undefined, isDesktopLocal: boolean): boolean {
  return online === false && !isDesktopLocal
}
