import { api } from '@/api'
import type { TextKey } from '@/i18n'

interface BuiltInFont {
  id: string
  nameKey: TextKey
  family: string
}

/**
 * The first entry is also the fallback of applyEditorFont, so it has to stay first.
 */
export const builtInFonts: readonly BuiltInFont[] = [
  // The interface font, which the skin defines.
  { id: '', nameKey: 'fonts.interDefault', family: 'var(--interface-font-family)' },
  {
    id: '__system',
    nameKey: 'fonts.systemDefault',
    family: "system-ui, -apple-system, 'Segoe UI', Roboto, sans-serif",
  },
  { id: '__serif', nameKey: 'fonts.serif', family: "Georgia, 'Noto Serif SC', 'Source Han Serif SC', serif" },
  {
    id: '__mono',
    nameKey: 'fonts.monospace',
    family: "'Cascadia Code', 'Fira Code', 'Source Code Pro', 'Menlo', 'Consolas', monospace",
  },
]

/** Applies a built-in font, or an uploaded one with its name. Without a name, the default is used. */
export function applyEditorFont(id: string, name?: string): void {
  const builtIn = findBuiltIn(id)
  if (builtIn || !name) {
    setEditorFontFamily((builtIn ?? builtInFonts[0])?.family ?? '')
    return
  }
  // Keeps the name valid inside the quotes: 'a1b2.c3d4e5' gives 'CustomFont-a1b2c3d4'.
  const family = `CustomFont-${id.replace(/[^\w-]/g, '').slice(0, 8)}`
  const styleId = `font-face-${id}`
  // The rule stays in the page, so choosing the font again adds no second one.
  if (!document.getElementById(styleId)) {
    const style = document.createElement('style')
    style.id = styleId
    style.textContent = `@font-face { font-family: '${family}'; src: url(${JSON.stringify(api.getFontFileUrl(id))}); font-display: swap; }`
    document.head.append(style)
  }
  setEditorFontFamily(`'${family}', system-ui, sans-serif`)
}

export async function findFontName(
  id: string,
  listFonts: () => Promise<readonly { id: string; name: string }[]>,
): Promise<string | undefined> {
  if (findBuiltIn(id)) return undefined
  // A failed request counts as an empty list. The name is then undefined, and the default font is
  // used.
  const fonts = await listFonts().catch(() => [])
  return fonts.find((font) => font.id === id)?.name
}

const findBuiltIn = (id: string) => builtInFonts.find((font) => font.id === id)

function setEditorFontFamily(family: string): void {
  document.documentElement.style.setProperty('--editor-font-family', family)
}
