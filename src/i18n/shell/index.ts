/*
 * Loads a language's shell texts with a dynamic import and merges them into the shared `texts`
 * through `addTexts`.
 */
import { loadOnce } from '@/lib/loadOnce'
import { addTexts, type Language } from '../texts'

const loaders: Record<Language, () => Promise<void>> = {
  'zh-CN': loadOnce(async () => addTexts({ 'zh-CN': (await import('./zh-CN')).zhCN })),
  en: loadOnce(async () => addTexts({ en: (await import('./en')).en })),
}

export const loadShellTexts = (language: Language): Promise<void> => loaders[language]()
