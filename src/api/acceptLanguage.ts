import { resolvedLanguage } from '@/i18n'
import { type FetchMiddleware, installFetchMiddleware } from './middleware'

/** Server messages are shown on the screen, so requests ask for the language of the interface instead of the browser's. */
export function installAcceptLanguageHeader(): void {
  installFetchMiddleware('__SORNA_INTERFACE_LANGUAGE__', interfaceLanguage)
}

const interfaceLanguage: FetchMiddleware = (next) => (input, init) => {
  const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined))
  if (!headers.has('Accept-Language')) headers.set('Accept-Language', resolvedLanguage())
  return next(input, { ...init, headers })
}
