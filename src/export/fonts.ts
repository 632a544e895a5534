import { fetchFile } from '@/api/fetchFile'
import { readAsDataUrl } from '@/lib/readAsDataUrl'

/* Collects fonts and styles of this page for standalone documents. */

const fontCache = new Map<string, Promise<string>>()

/** The CSS of rendered formulas, with the fonts that they use in `root`. */
export async function formulaStyles(root: HTMLElement): Promise<string> {
  const rules = styleRules().filter(({ selectorText }) => /(?:^|,)\s*\.katex/.test(selectorText))
  const families = new Set(rules.filter(isUsedBy(root)).map(({ style }) => style.fontFamily))
  const fonts = await embedFonts((family) => [...families].some((list) => list.includes(family)))
  return fonts + rules.map(({ cssText }) => cssText).join('\n')
}

const styleRules = () => pageRules().filter((rule) => rule instanceof CSSStyleRule)

function pageRules(): CSSRule[] {
  return [...document.styleSheets].flatMap((sheet) => {
    try {
      return [...flattenRules(sheet.cssRules)]
    } catch {
      return [] // style sheets of other origins aren't readable
    }
  })
}

function* flattenRules(rules: CSSRuleList): Generator<CSSRule> {
  for (const rule of rules) {
    yield rule
    if (rule instanceof CSSGroupingRule) yield* flattenRules(rule.cssRules)
  }
}

function isUsedBy(body: HTMLElement): (rule: CSSStyleRule) => boolean {
  return (rule) => rule.style.fontFamily !== '' && body.querySelector(rule.selectorText) !== null
}

/**
 * Returns the `@font-face` rules of the chosen families, with embedded files, so that lines break as measured. Of fonts
 * that are split by `unicode-range`, only the parts that the page has loaded.
 */
export async function embedFonts(isIncluded: (family: string) => boolean): Promise<string> {
  const loaded = [...document.fonts].filter(({ status }) => status === 'loaded')
  const faces = pageRules().filter((rule) => rule instanceof CSSFontFaceRule)
  const fontFaces = faces.map(async (face) => {
    const family = withoutQuotes(face.style.getPropertyValue('font-family'))
    if (!isIncluded(family)) return ''
    const range = face.style.getPropertyValue('unicode-range')
    const isLoadedPart = (other: FontFace) =>
      withoutQuotes(other.family) === family && isSameRange(other.unicodeRange, range)
    if (range && !loaded.some(isLoadedPart)) return ''
    const source = /url\("?([^")]+)"?\)/.exec(face.style.getPropertyValue('src'))?.[1]
    if (!source) return ''
    const url = new URL(source, face.parentStyleSheet?.href ?? document.baseURI).href
    try {
      // The build embeds small fonts in the style sheet.
      const data = fontCache.get(url) ?? (source.startsWith('data:') ? Promise.resolve(source) : fetchFont(url))
      fontCache.set(url, data)
      const propertyNames = Array.from({ length: face.style.length }, (_, index) => face.style.item(index))
      const descriptorNames = propertyNames.filter((name) => name !== 'src')
      const descriptors = descriptorNames.map((name) => `${name}: ${face.style.getPropertyValue(name)};`)
      return `@font-face { ${descriptors.join(' ')} src: url("${await data}"); }`
    } catch (error) {
      fontCache.delete(url)
      console.warn('[exportService] font not embedded:', url, error)
      return ''
    }
  })
  return (await Promise.all(fontFaces)).join('\n')
}

const withoutQuotes = (family: string) => family.replace(/["']/g, '')

async function fetchFont(url: string): Promise<string> {
  const response = await fetchFile(url)
  return readAsDataUrl(await response.blob())
}

/** Browsers write ranges differently: "U+0000-00FF" equals "U+0-ff". */
const isSameRange = (one: string, other: string) => normalizeRange(one) === normalizeRange(other)

const normalizeRange = (range: string) => range.toLowerCase().replace(/\s|(?<=\+|-)0+(?=[\da-f])/g, '')
