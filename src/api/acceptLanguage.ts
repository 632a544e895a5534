import { resolvedLanguage } from '@/i18n'
import { type FetchMiddleware, installFetchMiddleware } from './middleware'

/** Requests ask for the language of the interface, not the browser's: server messages are shown on the screen. */
export function installAcceptLanguageHeader(): void {
  installFetchMiddleware('__SORNA_INTERFACE_LANGUAGE__', interfaceLanguage)
}

const interfaceLanguage: FetchMiddleware = (next) => (input, init) => {
  const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined))
  if (!headers.has('Accept-Language')) headers.set('Accept-Language', resolvedLanguage())
  return next(input, { ...init, headers })
}
