import type { FastifyError, FastifyInstance, FastifyRequest } from 'fastify'
import { messageOf } from '@/lib/errors'

export interface LocalizedText {
  en: string
  zh: string
}

export type Localize = (message: LocalizedText) => string

export const serverError: LocalizedText = { en: 'Something went wrong on the server.', zh: '服务器内部错误' }
const uuid = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/** Throw it anywhere below a route. Use 401 only if the session is over, since clients then sign out in all tabs. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    readonly text: LocalizedText,
    readonly details: Record<string, unknown> = {},
  ) {
    super(text.en)
  }
}

/** The original message of any error. Only for administrators and owners of the failed service. */
export function errorTextOf(error: unknown): LocalizedText {
  const message = messageOf(error)
  return error instanceof HttpError ? error.text : { en: message, zh: message }
}

export function notFound(): HttpError {
  return new HttpError(404, 'NOT_FOUND', { en: 'This no longer exists.', zh: '内容不存在或已被删除' })
}

export function forbidden(): HttpError {
  return new HttpError(403, 'FORBIDDEN', { en: 'You have no permission for this.', zh: '你没有权限执行此操作' })
}

export const invalid = (en: string, zh: string, code = 'INVALID_REQUEST') => new HttpError(400, code, { en, zh })

export const isUuid = (id: unknown): id is string => typeof id === 'string' && uuid.test(id)

export function localizerFor(request: FastifyRequest): Localize {
  const language = /^\s*zh\b/i.test(request.headers['accept-language'] ?? '') ? 'zh' : 'en'
  return (message) => message[language]
}

export function throwUnknownRoute(): never {
  throw new HttpError(404, 'UNKNOWN_ROUTE', { en: 'The server does not know this request.', zh: '服务器不支持此请求' })
}

/** Sends errors as `{error, code}`. Logs only internal ones, with the route pattern instead of the URL. */
export function installErrorHandler(app: FastifyInstance): void {
  app.setErrorHandler((error: FastifyError | HttpError, request, reply) => {
    const { status, ...body } = toErrorResponse(error, request)
    // Not logged: 502 (another server failed) and 503 (temporary, and repeated by all open pages).
    if ((status >= 500 && status !== 502 && status !== 503) || isConstraintError(error)) {
      console.error(`${request.method} ${request.routeOptions.url ?? '(no route)'}:`, error)
    }
    // Overrides the long cache lifetime that a file route may have set already.
    reply.header('Cache-Control', 'no-store')
    return reply.status(status).send(body)
  })
}

export function toErrorResponse(
  error: FastifyError | HttpError,
  request: FastifyRequest,
): { status: number; error: string; code: string } {
  const { status, code, text: message, details } = error instanceof HttpError ? error : toHttpError(error)
  return { status, error: localizerFor(request)(message), code, ...details }
}

/** A constraint of the database failed: retrying won't help, so the client gets 409 instead of 500. */
const isConstraintError = (error: { code?: string }) => error.code?.startsWith('SQLITE_CONSTRAINT') === true

function toHttpError(error: FastifyError): HttpError {
  const status = error.statusCode ?? 500
  if (/^(SQLITE_FULL|ENOSPC|EDQUOT)$/.test(error.code)) {
    return new HttpError(507, 'DISK_FULL', {
      en: "The server's disk is full, so nothing was saved. Deleting still works.",
      zh: '服务器磁盘已满，内容未能保存。仍可以删除内容来腾出空间',
    })
  }
  if (isConstraintError(error)) {
    const message = { en: 'This contradicts what is stored already.', zh: '与已保存的内容冲突' }
    return new HttpError(409, 'CONFLICT', message)
  }
  // The client closed the connection while sending.
  if (error.code === 'ECONNRESET') return invalid('The request was cut off.', '请求已中断')
  if (status === 413) {
    return new HttpError(413, 'TOO_LARGE', { en: 'This is too large for the server.', zh: '内容过大，服务器无法接收' })
  }
  if (status >= 400 && status < 500) {
    return new HttpError(status, 'INVALID_REQUEST', { en: error.message, zh: `请求无效：${error.message}` })
  }
  return new HttpError(500, 'SERVER_ERROR', serverError)
}
