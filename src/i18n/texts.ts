export interface TextTree {
  [key: string]: string | TextTree
}

/** The languages on offer; anything the browser reports beyond them reads Chinese. */
export const languages = ['zh-CN', 'en'] as const
export type Language = (typeof languages)[number]

/** What has been loaded so far. */
export const texts: Partial<Record<Language, TextTree>> = {}

/**
 * A feature's texts come with its code: `texts.ts` in its folder calls this, and whatever is loaded on first use imports
 * that file. It ends with `declare module '@/i18n/keys'`, as its neighbours do, or the compiler knows none of its keys.
 */
export function addTexts(more: Partial<Record<Language, TextTree>>): void {
  for (const language of languages) {
    const tree = more[language]
    if (tree) texts[language] = merge(texts[language], tree)
  }
}

function merge(known: TextTree = {}, more: TextTree): TextTree {
  const result = { ...known }
  for (const [key, value] of Object.entries(more)) {
    const own = result[key]
    result[key] = typeof own === 'object' && typeof value === 'object' ? merge(own, value) : value
  }
  return result
}
