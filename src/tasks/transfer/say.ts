import { resolvedLanguage } from '@/i18n'

/** A sentence in the language of the interface. */
export function say(zh: string, en: string): string {
  return resolvedLanguage() === 'zh-CN' ? zh : en
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
