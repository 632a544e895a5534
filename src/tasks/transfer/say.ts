import { resolvedLanguage } from '@/i18n'

/** A sentence in the language of the interface. */
export function say(zh: string, en: string): string {
  return resolvedLanguage() === 'zh-CN' ? zh : en
}

/** Browsers have a wording of their own for a server that isn't there. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const isUnreachable = error instanceof TypeError && /fetch|network|load failed/i.test(error.message)
  return isUnreachable ? say('无法连接服务器', "the server can't be reached") : error.message
}
