import type { TOptions } from 'i18next'
import { type Language, languages, type TextTree, texts } from './texts'

/*
 * Looks texts up. English has one form for one thing, and that is all the grammar there is: what i18next knows of every
 * other language would be a fifteenth of what people wait for at the start, so only its types are here.
 */

export type Translator = ReturnType<typeof createTranslator>

/** `code`: as stored or as the browser reported it. Beyond the languages on offer, one reads Chinese. */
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

    // What `useTranslation` asks for besides.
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

/** A group of texts is none itself. Some texts have no group, but dots in their name. */
function textAt(path: readonly string[], tree: TextTree | undefined): string | undefined {
  const [name = '', ...rest] = path
  const group = tree?.[name]
  const found = typeof group === 'object' && rest.length > 0 ? textAt(rest, group) : tree?.[path.join('.')]
  return typeof found === 'string' ? found : undefined
}

/**
 * In one go: a value may well hold braces of its own. Where a text counts several things, each brings its word along:
 * `{{files|file|files}}` is "1 file" or "2 files".
 */
function fillIn(text: string, values: TOptions): string {
  return text.replace(/{{(\w+)(?:\|([^|}]+)\|([^|}]+))?}}/g, (place, name: string, one?: string, several?: string) => {
    if (!(name in values)) return place
    const value = String(values[name] ?? '')
    return one ? `${value} ${value === '1' ? one : several}` : value
  })
}
