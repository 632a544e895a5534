import type { i18n, TOptions } from 'i18next'
import { setI18n } from 'react-i18next'
import { setDateLanguage } from '@/lib/formatDate'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import type { TextKey } from './keys'
import { loadShellTexts } from './shell'
import type { Language } from './texts'
import { createTranslator, languageOf, type Translator } from './translator'

export type { DescribedIn, TextIn, TextKey } from './keys'

export { type Language, languages } from './texts'

const storageKey = 'i18nextLng'
let current: Translator | null = null

/** Loads what the shell says in the language in use. To be awaited before anything is drawn. */
export const loadTexts = (): Promise<void> => loadShellTexts(languageOf(findLanguage()))

/** Chooses the language. Components then use `useTranslation()`. */
export function startI18n(): void {
  start()
}

/** Looks a text up outside components. A plain string in place of the options is the default text. */
export const t = (key: TextKey, options?: TOptions | string): string => translator().t(key, options)

/** Whether there is such a text: for keys made of what a server or a file says. */
export const hasText = (key: string): key is TextKey => translator().has(key)

/** The code in force, as stored or as the browser reported it: "en-US" and "fr" are possible. */
export const currentLanguage = () => translator().language

/** The language whose texts are shown. */
export const resolvedLanguage = (): Language => translator().resolvedLanguage

/** Stores the choice for this browser and lets every screen render again. */
export async function changeLanguage(code: Language): Promise<void> {
  await loadShellTexts(code)
  writeLocalStorage(storageKey, code)
  setDateLanguage(code)
  translator().change(code)
}

const translator = () => current ?? start()

function start(): Translator {
  const code = findLanguage()
  writeLocalStorage(storageKey, code)
  // Browsers say "fr", whose texts are those of another language.
  setDateLanguage(languageOf(code) === 'en' ? code : 'zh-CN')
  current = createTranslator(code)
  // Each component makes a copy of what it is handed, member by member: an heir has none of its own.
  setI18n(Object.create(current) as i18n)
  return current
}

const findLanguage = () => readLocalStorage(storageKey) || navigator.languages?.[0] || navigator.language || 'zh-CN'
