import type { TOptions } from 'i18next'
import { type Language, languages, type TextTree, texts } from './texts'

/*
 * A small replacement for i18next, which would add a fifteenth to the first load. Our languages need one plural rule.
 */

export type Translator = ReturnType<typeof createTranslator>

/** `code`: as stored or reported by the browser. Chinese is the fallback for other languages. */
export function createTranslator(code: string) {
  let language = code
  const followers = new Set<() => void>()
  return {
    get language() {
      return language
    },
    get resolvedLanguage() {
      return languageOf(language)
    },
    has: (key: string) => findText(key, languageOf(language)) !== undefined,
    t: (key: string, options?: TOptions | string) => translate(key, options, languageOf(language)),
    change(next: string) {
      language = next
      for (const follow of [...followers]) follow()
    },

    // Members that `useTranslation` requires.
    isInitialized: true,
    languages,
    hasLoadedNamespace: () => true,
    getFixedT(code: string) {
      const fixed = languageOf(code)
      return (key: string, options?: TOptions | string) => translate(key, options, fixed)
    },
    on(_event: 'languageChanged', follow: () => void) {
      followers.add(follow)
    },
    off(_event: 'languageChanged', follow: () => void) {
      followers.delete(follow)
    },
  }
}

export const languageOf = (code: string): Language => (/^en\b/i.test(code) ? 'en' : 'zh-CN')

function translate(key: string, options: TOptions | string = {}, language: Language): string {
  const values: TOptions = typeof options === 'string' ? { defaultValue: options } : options
  const text = findText(key, language, values.count) ?? values.defaultValue
  return typeof text === 'string' ? fillIn(text, values) : key
}

function findText(key: string, language: Language, count?: number): string | undefined {
  const path = key.split('.')
  const own = textAt(path, texts[language])
  if (own === undefined) return language === 'zh-CN' ? undefined : textAt(path, texts['zh-CN'])
  if (count !== 1 || language !== 'en') return own
  return textAt([...path.slice(0, -1), `${path.at(-1)}_one`], texts.en) ?? own
}

/** undefined for groups. Some keys contain dots in a single name. */
function textAt(path: readonly string[], tree: TextTree | undefined): string | undefined {
  const [name = '', ...rest] = path
  const group = tree?.[name]
  const found = typeof group === 'object' && rest.length > 0 ? textAt(rest, group) : tree?.[path.join('.')]
  return typeof found === 'string' ? found : undefined
}

/**
 * Replaces all placeholders in one pass, since values may contain braces. `{{files|file|files}}` becomes "1 file" or
 * "2 files".
 */
function fillIn(text: string, values: TOptions): string {
  return text.replace(/{{(\w+)(?:\|([^|}]+)\|([^|}]+))?}}/g, (place, name: string, one?: string, several?: string) => {
    if (!(name in values)) return place
    const value = String(values[name] ?? '')
    return one ? `${value} ${value === '1' ? one : several}` : value
  })
}
