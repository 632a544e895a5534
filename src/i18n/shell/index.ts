import { addTexts, type Language } from '../texts'

const loaders: Record<Language, () => Promise<void>> = {
  'zh-CN': async () => addTexts({ 'zh-CN': (await import('./zh-CN')).zhCN }),
  en: async () => addTexts({ en: (await import('./en')).en }),
}

const loading: Partial<Record<Language, Promise<void>>> = {}

export function loadShellTexts(language: Language): Promise<void> {
  loading[language] ??= loaders[language]()
  return loading[language]
}
