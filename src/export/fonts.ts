import { fetchFile } from '@/api/fetchFile'
import { readAsDataUrl } from '@/lib/readAsDataUrl'

/* Collects fonts and styles of this page for standalone documents. */

const inlined = new Map<string, Promise<string>>()

/** The CSS of rendered formulas, with the fonts that they use in `text`. */
export async function formulaStyles(text: HTMLElement): Promise<string> {
  const rules = styleRules().filter(({ selectorText }) => /(?:^|,)\s*\.katex/.test(selectorText))
  const families = new Set(rules.filter(isUsedBy(text)).map(({ style }) => style.fontFamily))
  const fonts = await embedFonts((family) => [...families].some((list) => list.includes(family)))
  return fonts + rules.map(({ cssText }) => cssText).join('\n')
}

const styleRules = () => pageRules().filter((rule) => rule instanceof CSSStyleRule)

function pageRules(): CSSRule[] {
  return [...document.styleSheets].flatMap((sheet) => {
    try {
      return [...everyRule(sheet.cssRules)]
    } catch {
      return [] // style sheets of other origins aren't readable
    }
  })
}

function* everyRule(rules: CSSRuleList): Generator<CSSRule> {
  for (const rule of rules) {
    yield rule
    if (rule instanceof CSSGroupingRule) yield* everyRule(rule.cssRules)
  }
}

function isUsedBy(body: HTMLElement): (rule: CSSStyleRule) => boolean {
  return (rule) => rule.style.fontFamily !== '' && body.querySelector(rule.selectorText) !== null
}

/**
 * Returns the `@font-face` rules of the chosen families, with embedded files, so that lines break as measured. Of fonts
 * that are split by `unicode-range`, only the parts that the page has loaded.
 */
export async function embedFonts(isChosen: (family: string) => boolean): Promise<string> {
  const loaded = [...document.fonts].filter(({ status }) => status === 'loaded')
  const faces = pageRules().filter((rule) => rule instanceof CSSFontFaceRule)
  const texts = faces.map(async (face) => {
    const family = withoutQuotes(face.style.getPropertyValue('font-family'))
    if (!isChosen(family)) return ''
    const range = face.style.getPropertyValue('unicode-range')
    const isPart = (other: FontFace) => withoutQuotes(other.family) === family && isSameRange(other.unicodeRange, range)
    if (range && !loaded.some(isPart)) return ''
    const source = /url\("?([^")]+)"?\)/.exec(face.style.getPropertyValue('src'))?.[1]
    if (!source) return ''
    const address = new URL(source, face.parentStyleSheet?.href ?? document.baseURI).href
    try {
      // The build embeds small fonts in the style sheet.
      const data = inlined.get(address) ?? (source.startsWith('data:') ? Promise.resolve(source) : fetchFont(address))
      inlined.set(address, data)
      const names = Array.from({ length: face.style.length }, (_, index) => face.style.item(index))
      const others = names.filter((name) => name !== 'src')
      const descriptors = others.map((name) => `${name}: ${face.style.getPropertyValue(name)};`)
      return `@font-face { ${descriptors.join(' ')} src: url("${await data}"); }`
    } catch (error) {
      inlined.delete(address)
      console.warn('[exportService] font not embedded:', address, error)
      return ''
    }
  })
  return (await Promise.all(texts)).join('\n')
}

const withoutQuotes = (family: string) => family.replace(/["']/g, '')

async function fetchFont(address: string): Promise<string> {
  const response = await fetchFile(address)
  return readAsDataUrl(await response.blob())
}

/** Browsers write ranges differently: "U+0000-00FF" equals "U+0-ff". */
const isSameRange = (one: string, other: string) => plainRange(one) === plainRange(other)

const plainRange = (range: string) => range.toLowerCase().replace(/\s|(?<=\+|-)0+(?=[\da-f])/g, '')
