import type { TOptions } from 'i18next'
import { type Language, languages, type TextTree, texts } from './texts'

/* Replaces i18next, which would add a fifteenth to the first load. Our languages need one plural rule. */

export type Translator = ReturnType<typeof createTranslator>

/** `code`: as stored or reported by the browser. Chinese is the fallback for other languages. */
export function createTranslator(code: string) {
  let language = code
  const listeners = new Set<() => void>()
  return {
    get language() {
      return language
    },
    get resolvedLanguage() {
      return toSupportedLanguage(language)
    },
    has: (key: string) => findText(key, toSupportedLanguage(language)) !== undefined,
    t: (key: string, options?: TOptions | string) => translate(key, options, toSupportedLanguage(language)),
    change(next: string) {
      language = next
      for (const listener of [...listeners]) listener()
    },

    // Members that `useTranslation` requires.
    isInitialized: true,
    languages,
    hasLoadedNamespace: () => true,
    getFixedT(code: string) {
      const fixedLanguage = toSupportedLanguage(code)
      return (key: string, options?: TOptions | string) => translate(key, options, fixedLanguage)
    },
    on(_event: 'languageChanged', listener: () => void) {
      listeners.add(listener)
    },
    off(_event: 'languageChanged', listener: () => void) {
      listeners.delete(listener)
    },
  }
}

export const toSupportedLanguage = (code: string): Language => (/^en\b/i.test(code) ? 'en' : 'zh-CN')

function translate(key: string, options: TOptions | string = {}, language: Language): string {
  const values: TOptions = typeof options === 'string' ? { defaultValue: options } : options
  const text = findText(key, language, values.count) ?? values.defaultValue
  return typeof text === 'string' ? interpolate(text, values) : key
}

function findText(key: string, language: Language, count?: number): string | undefined {
  const path = key.split('.')
  const translation = lookUpText(path, texts[language])
  if (translation === undefined) return language === 'zh-CN' ? undefined : lookUpText(path, texts['zh-CN'])
  if (count !== 1 || language !== 'en') return translation
  return lookUpText([...path.slice(0, -1), `${path.at(-1)}_one`], texts.en) ?? translation
}

/** undefined for groups. Some keys contain dots in a single name. */
function lookUpText(path: readonly string[], tree: TextTree | undefined): string | undefined {
  const [name = '', ...rest] = path
  const group = tree?.[name]
  const found = typeof group === 'object' && rest.length > 0 ? lookUpText(rest, group) : tree?.[path.join('.')]
  return typeof found === 'string' ? found : undefined
}

/** Replaces all in one pass, since values may contain braces. `{{files|file|files}}` becomes "1 file" or "2 files". */
function interpolate(text: string, values: TOptions): string {
  return text.replace(/{{(\w+)(?:\|([^|}]+)\|([^|}]+))?}}/g, (match, name: string, one?: string, several?: string) => {
    if (!(name in values)) return match
    const value = String(values[name] ?? '')
    return one ? `${value} ${value === '1' ? one : several}` : value
  })
}
