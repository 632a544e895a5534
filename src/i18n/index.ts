import { createInstance, type i18n, type TOptions } from 'i18next'
import LanguageDetector, { type DetectorOptions } from 'i18next-browser-languagedetector'
import { initReactI18next, setI18n } from 'react-i18next'
import { setDateLanguage } from '@/lib/formatDate'
import type { TextKey } from './keys'
import { loadShellTexts } from './shell'
import { type Language, showTextsIn, texts } from './texts'

export type { DescribedIn, TextIn, TextKey } from './keys'

export { type Language, languages } from './texts'

const storageKey = 'i18nextLng'

const detection: DetectorOptions = {
  order: ['localStorage', 'navigator'],
  lookupLocalStorage: storageKey,
  caches: ['localStorage'],
}

let current: i18n | undefined

/** Loads what the shell says in the language in use. To be awaited before anything is drawn. */
export async function loadTexts(): Promise<void> {
  const stored = new LanguageDetector(undefined, detection).detect()
  const code = Array.isArray(stored) ? stored[0] : stored
  await loadShellTexts(/^en\b/i.test(code ?? '') ? 'en' : 'zh-CN')
}

/** Chooses the language. Components then use `useTranslation()`. */
export function startI18n(): void {
  start()
}

/** Looks a text up outside components. A plain string in place of the options is the default text. */
export function t(key: TextKey, options?: TOptions | string): string {
  const t = instance().t as (key: string, options: TOptions | string) => string
  return t(key, options ?? {})
}

/** Whether there is such a text: for keys made of what a server or a file says. */
export const hasText = (key: string): key is TextKey => instance().exists(key)

/** The code in force, as stored or as the browser reported it: "en-US" and "fr" are possible. */
export const currentLanguage = () => instance().language

/** The language whose texts are shown. */
export const resolvedLanguage = (): Language => (instance().resolvedLanguage === 'en' ? 'en' : 'zh-CN')

/** Stores the choice for this browser and lets every screen render again. */
export async function changeLanguage(code: Language): Promise<void> {
  await loadShellTexts(code)
  await instance().changeLanguage(code)
}

const instance = () => current ?? start()

function start(): i18n {
  const next = createInstance()
  current = next
  showTextsIn(next)
  void next
    .use(LanguageDetector)
    .use(initReactI18next)
    .init({
      resources: texts,
      fallbackLng: 'zh-CN',
      initAsync: false,
      nsSeparator: false,
      interpolation: {
        escapeValue: false,
        // References from one text to another are not used; titles and messages may well hold "$t(…)".
        nestingPrefix: '\u0000',
      },
      detection,
      react: { useSuspense: false },
      // A key that names a group counts as missing.
      returnedObjectHandler: (key: string, _group, options: TOptions) =>
        typeof options.defaultValue === 'string'
          ? next.services.interpolator.interpolate(options.defaultValue, options, next.language, {})
          : key,
    })
  // Each component makes a copy of what it is handed, member by member: an heir has none of its own.
  setI18n(Object.create(next) as i18n)
  /** Browsers say "fr", whose texts are those of another language. */
  const followDates = () => setDateLanguage(next.resolvedLanguage === 'en' ? next.language : 'zh-CN')
  next.on('languageChanged', followDates)
  followDates()
  return next
}
