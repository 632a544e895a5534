/*
 * Assembles one translation tree per language: the dictionary is topped up from its gap list, then
 * the `fixed` group is laid over it and replaces any group of that name whole.
 */
import { en } from './en'
import { fixed as enFixed } from './extra/en'
import { enGaps, zhCNGaps } from './extra/gaps'
import { fixed as zhCNFixed } from './extra/zh-CN'
import { zhCN } from './zh-CN'

export interface TextTree {
  [key: string]: string | TextTree
}

/** Adds the texts that a dictionary lacks; where both hold a key, the dictionary's text stays. */
function complete(dictionary: TextTree, gaps: TextTree): TextTree {
  // The copy keeps the imported dictionary unchanged; nested groups that need additions are copied
  // in turn by the recursive call.
  const result = { ...dictionary }
  for (const [key, value] of Object.entries(gaps)) {
    const own = result[key]
    if (own === undefined) result[key] = value
    else if (typeof own === 'object' && typeof value === 'object') result[key] = complete(own, value)
  }
  return result
}

export const resources: Record<'zh-CN' | 'en', { translation: TextTree }> = {
  'zh-CN': { translation: { ...complete(zhCN, zhCNGaps), fixed: zhCNFixed } },
  en: { translation: { ...complete(en, enGaps), fixed: enFixed } },
}
