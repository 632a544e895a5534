import { type IncomingMessage, request as requestPlain } from 'node:http'
import { request as requestSecure } from 'node:https'
import { HttpError, invalid } from '../httpError'
import { isForbiddenHost, isPrivateHost, lanLookup, publicLookup } from './privateNetwork'

export interface ExternalRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** Dropped when a redirect leads to another origin. */
  headers?: Readonly<Record<string, string>>
  /** Other origins that may get the headers after a redirect. */
  sharesHeadersWith?(url: URL): boolean
  body?: string | Buffer
  signal?: AbortSignal
  /** Allows addresses in private networks, except link-local ones. Redirects to other origins have to be public. */
  allowPrivateNetwork?: boolean
}

export interface ExternalResponse {
  status: number
  headers: IncomingMessage['headers']
  /** After redirects. */
  url: string
  /** Read or destroy it. */
  body: IncomingMessage
}

interface ExternalFile {
  bytes: Buffer
  /** The declared MIME type without parameters. */
  type: string
  url: string
}

const maxRedirects = 5
const failures = {
  timeout: { en: 'The other server did not answer in time.', zh: '对方服务器响应超时' },
  unreachable: { en: 'The other server cannot be reached.', zh: '无法连接对方服务器' },
  redirects: {
    en: 'The other server only leads from one address to the next.',
    zh: '对方服务器不断跳转，无法获取内容',
  },
}

/** Downloads a file. Refuses private addresses in URL, redirects and DNS, against server-side request forgery. */
export async function fetchExternal(
  address: string,
  { maxBytes, timeout, ...request }: ExternalRequest & { maxBytes: number; timeout: number },
): Promise<ExternalFile> {
  const timeoutSignal = AbortSignal.timeout(timeout)
  const signal = request.signal ? AbortSignal.any([request.signal, timeoutSignal]) : timeoutSignal
  try {
    const { status, headers, url, body } = await requestExternal(address, { ...request, signal })
    if (status !== 200) {
      body.destroy()
      throw requestError(status)
    }
    const bytes = await readBody(body, maxBytes)
    return { bytes, type: headers['content-type']?.split(';')[0]?.trim().toLowerCase() ?? '', url }
  } catch (error) {
    if (error instanceof HttpError && !timeoutSignal.aborted) throw error
    throw requestError(timeoutSignal.aborted ? 'timeout' : 'unreachable')
  }
}

/** Like `fetchExternal`, but returns the response of any status, and its body as a stream. */
export async function requestExternal(address: string, request: ExternalRequest = {}): Promise<ExternalResponse> {
  let { allowPrivateNetwork = false } = request
  let url = parseAllowedUrl(address, allowPrivateNetwork)
  let currentRequest = request
  for (let hop = 0; hop <= maxRedirects; hop += 1) {
    const body = await sendRequest(url, currentRequest, allowPrivateNetwork).catch(() => {
      // The original error may contain an internal address.
      throw requestError(request.signal?.aborted ? 'timeout' : 'unreachable')
    })
    const { statusCode: status = 0, headers } = body
    if (status < 300 || status >= 400 || !headers.location) return { status, headers, url: url.href, body }
    body.destroy()
    const isSameOrigin =
      URL.canParse(headers.location, url.href) && new URL(headers.location, url).origin === url.origin
    allowPrivateNetwork &&= isSameOrigin
    url = parseAllowedUrl(headers.location, allowPrivateNetwork, url)
    if (!isSameOrigin && !request.sharesHeadersWith?.(url)) currentRequest = { ...currentRequest, headers: undefined }
    if (status < 307) currentRequest = { ...currentRequest, method: 'GET', body: undefined }
  }
  throw requestError('redirects')
}

function parseAllowedUrl(address: string, allowPrivateNetwork: boolean, base?: URL): URL {
  const url = URL.canParse(address, base?.href) ? new URL(address, base) : undefined
  if (!url || !/^https?:$/.test(url.protocol)) throw invalid('This is no web address.', '该地址不是有效的网址')
  if (allowPrivateNetwork ? isForbiddenHost(url.hostname) : isPrivateHost(url.hostname)) {
    throw invalid('This address lies in a private network.', '该地址位于内网', 'PRIVATE_ADDRESS')
  }
  return url
}

function sendRequest(
  url: URL,
  { method = 'GET', headers: extraHeaders, body, signal }: ExternalRequest,
  allowPrivateNetwork: boolean,
): Promise<IncomingMessage> {
  const headers = {
    Accept: '*/*',
    'Accept-Encoding': 'identity',
    'User-Agent': 'Mozilla/5.0 (compatible; sorna-note)',
    ...extraHeaders,
    ...(body !== undefined && { 'Content-Length': String(Buffer.byteLength(body)) }),
  }
  const lookup = allowPrivateNetwork ? lanLookup : publicLookup
  return new Promise((resolve, reject) => {
    const send = url.protocol === 'https:' ? requestSecure : requestPlain
    // No keep-alive agent: reused connections would skip the check in `lookup`.
    send(url, { method, agent: false, headers, lookup, signal }, resolve).on('error', reject).end(body)
  })
}

export async function readBody(response: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const tooLarge = () => new HttpError(413, 'TOO_LARGE', { en: 'This file is too large.', zh: '文件过大' })
  if (Number(response.headers['content-length']) > maxBytes) {
    response.destroy()
    throw tooLarge()
  }
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge() // leaving the loop ends the download
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** `reason`: the HTTP status, or why there was no response. */
function requestError(reason: number | keyof typeof failures): HttpError {
  const message =
    typeof reason === 'number'
      ? {
          en: `The other server did not give the file (HTTP ${reason}).`,
          zh: `无法从对方服务器获取文件（HTTP ${reason}）`,
        }
      : failures[reason]
  return new HttpError(502, 'FOREIGN_SERVER_FAILED', message)
}
