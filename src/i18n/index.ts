import type { i18n, TOptions } from 'i18next'
import { setI18n } from 'react-i18next'
import { setDateLanguage } from '@/lib/formatDate'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import type { TextKey } from './keys'
import { loadShellTexts } from './shell'
import type { Language } from './texts'
import { createTranslator, type Translator, toSupportedLanguage } from './translator'

export type { DescribedTextIn, TextIn, TextKey } from './keys'

export { type Language, languages } from './texts'

const storageKey = 'i18nextLng'
let activeTranslator: Translator | null = null

/** Loads the shell's texts in the current language. Await it before the first render. */
export const loadTexts = (): Promise<void> => loadShellTexts(toSupportedLanguage(findLanguage()))

/** Call before the first render. Components use `useTranslation()`. */
export function startI18n(): void {
  startTranslator()
}

/** Translates outside of components. If `options` is a string, it is the default text. */
export const t = (key: TextKey, options?: TOptions | string): string => getTranslator().t(key, options)

/** Whether the key exists. For keys that contain values from the server or a file. */
export const hasText = (key: string): key is TextKey => getTranslator().has(key)

/** The language code as stored or reported by the browser, such as "en-US" or "fr". */
export const currentLanguage = () => getTranslator().language

/** The language whose texts are shown. */
export const resolvedLanguage = (): Language => getTranslator().resolvedLanguage

/** Stores the choice and renders all components again. */
export async function changeLanguage(code: Language): Promise<void> {
  await loadShellTexts(code)
  writeLocalStorage(storageKey, code)
  setDateLanguage(code)
  getTranslator().change(code)
}

const getTranslator = () => activeTranslator ?? startTranslator()

function startTranslator(): Translator {
  const code = findLanguage()
  writeLocalStorage(storageKey, code)
  // Users of other languages, such as "fr", see Chinese texts, and so Chinese dates.
  setDateLanguage(toSupportedLanguage(code) === 'en' ? code : 'zh-CN')
  activeTranslator = createTranslator(code)
  // react-i18next copies all own members for each component. An object that inherits them has none to copy.
  setI18n(Object.create(activeTranslator) as i18n)
  return activeTranslator
}

const findLanguage = () => readLocalStorage(storageKey) || navigator.languages?.[0] || navigator.language || 'zh-CN'
