/*
 * Reads CSS colour text into channels from 0 to 255 and works with the text colours of an HTML
 * string: old font elements become spans, hard-to-read colours are counted, or colours are
 * removed. The parser chooses by the form of the text, and null means "not understood", which
 * callers treat as no colour. Nothing is shared between calls, since each one parses its HTML into
 * a new document. The paste code converts font elements first, then counts, and removes colours
 * only if the count calls for it.
 */
import { parseInertHtml } from '@/content/richTextHtml'
import { clamp } from '@/lib/clamp'

/* Text colours in pasted HTML. Nearly black or nearly white text is unreadable in the dark or light theme. */

interface CssColor {
  red: number
  green: number
  blue: number
  /** 0 to 1. */
  alpha: number
}

export interface ColorRiskSummary {
  total: number
  dark: number
  light: number
}

const namedColors: Record<string, [red: number, green: number, blue: number]> = {
  black: [0, 0, 0],
  silver: [192, 192, 192],
  gray: [128, 128, 128],
  grey: [128, 128, 128],
  white: [255, 255, 255],
  maroon: [128, 0, 0],
  red: [255, 0, 0],
  purple: [128, 0, 128],
  fuchsia: [255, 0, 255],
  green: [0, 128, 0],
  lime: [0, 255, 0],
  olive: [128, 128, 0],
  yellow: [255, 255, 0],
  navy: [0, 0, 128],
  blue: [0, 0, 255],
  teal: [0, 128, 128],
  aqua: [0, 255, 255],
  orange: [255, 165, 0],
}

/** Returns null for invalid values and for keywords such as "inherit". */
export function parseCssColor(value: unknown): CssColor | null {
  // Null and undefined become an empty string, which matches no form below and so gives null.
  const text = String(value ?? '')
    .trim()
    .toLowerCase()
  if (text === 'transparent') return { red: 0, green: 0, blue: 0, alpha: 0 }
  // `Object.hasOwn` keeps text such as "constructor" from finding an inherited property instead of
  // a colour.
  const named = Object.hasOwn(namedColors, text) ? namedColors[text] : undefined
  if (named) return { red: named[0], green: named[1], blue: named[2], alpha: 1 }
  const digits = /^#([\da-f]+)$/.exec(text)?.[1]
  if (digits) return parseHexColor(digits)
  const match = /^(rgb|hsl)a?\((.*)\)$/.exec(text)
  // The value of a `var()` isn't known here, so such a function gives null instead of wrong
  // numbers.
  return match && !text.includes('var(') ? parseColorFunction(match[1] === 'hsl', match[2] ?? '') : null
}

function parseHexColor(digits: string): CssColor | null {
  // Short forms double each digit: "f80" becomes "ff8800", and a fourth digit becomes the alpha
  // pair. Other lengths fail the check below.
  const long = digits.length < 5 ? digits.replace(/./g, '$&$&') : digits
  if (long.length !== 6 && long.length !== 8) return null
  // Six digits leave no fourth pair, so alpha defaults to 255, which is opaque. "ff000080" gives
  // 128 / 255, about 0.5.
  const [red = 0, green = 0, blue = 0, alpha = 255] = (long.match(/../g) ?? []).map((pair) => Number.parseInt(pair, 16))
  return { red, green, blue, alpha: alpha / 255 }
}

function parseColorFunction(isHsl: boolean, content: string): CssColor | null {
  const [channelText = '', slashAlpha] = content.split(/\s*\/\s*/, 2)
  const parts = channelText
    .trim()
    .split(channelText.includes(',') ? ',' : /\s+/)
    .map((part) => part.trim())
  // In "255, 0, 0, 0.5" alpha is the fourth part and must be popped, so that three channels remain
  // for the check below. After a slash nothing is popped, and a fourth channel makes the colour
  // invalid.
  const alphaText = slashAlpha ?? (parts.length === 4 ? parts.pop() : undefined)
  const numbers = parts.map(Number.parseFloat)
  const [first = 0, second = 0, third = 0] = numbers
  if (parts.length !== 3 || !numbers.every(Number.isFinite)) return null
  const alpha = alphaText === undefined ? 1 : Number.parseFloat(alphaText) / (alphaText.endsWith('%') ? 100 : 1)
  if (!Number.isFinite(alpha)) return null
  if (isHsl && !parts.slice(1).every((part) => part.endsWith('%'))) return null
  function channel(index: number): number {
    const isPercentage = parts[index]?.endsWith('%')
    // 20% becomes 51, and 300 is limited to 255.
    return clamp(Math.round((numbers[index] ?? 0) * (isPercentage ? 2.55 : 1)), 0, 255)
  }
  const [red, green, blue] = isHsl ? hslToRgb(first, second, third) : ([channel(0), channel(1), channel(2)] as const)
  return { red, green, blue, alpha: clamp(alpha, 0, 1) }
}

function hslToRgb(hue: number, saturationPercent: number, lightnessPercent: number): [number, number, number] {
  const saturation = clamp(saturationPercent / 100, 0, 1)
  const lightness = clamp(lightnessPercent / 100, 0, 1)
  function channel(offset: number): number {
    // The double remainder brings negative hues into range: -120 becomes 240. For hue 120,
    // saturation 100 and lightness 50, the steps are 4, 0 and 8 for red, green and blue, which
    // gives 0, 255, 0.
    const step = (offset + (((hue % 360) + 360) % 360) / 30) % 12
    const distance = saturation * Math.min(lightness, 1 - lightness)
    return Math.round(255 * (lightness - distance * Math.max(-1, Math.min(step - 3, 9 - step, 1))))
  }
  return [channel(0), channel(8), channel(4)]
}

/** Converts `<font color>` to styled spans. Returns only the body's content, without style sheets. */
export function fontColorToSpan(html: string): string {
  if (!html) return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // The list is fixed when the query runs, so replacing elements in the loop skips none. Nested
  // font elements move into the new span and get their own turn.
  for (const font of body.querySelectorAll('font[color]')) {
    const span = body.ownerDocument.createElement('span')
    const color = font.getAttribute('color') ?? ''
    // If the parser rejects the colour, the text is kept in a span without one.
    if (parseCssColor(color)) span.style.color = color
    span.append(...font.childNodes)
    font.replaceWith(span)
  }
  return body.innerHTML
}

export function analyzePasteColorRisk(html: string): ColorRiskSummary {
  const risk = { total: 0, dark: 0, light: 0 }
  const body = parseInertHtml(html)
  const colors = [
    ...[...body.querySelectorAll<HTMLElement>('[style]')].map(({ style }) => style.color),
    ...[...body.querySelectorAll('font[color]')].map((font) => font.getAttribute('color')),
  ]
  for (const text of colors) {
    const color = text ? parseCssColor(text) : null
    if (!color || color.alpha <= 0.05) continue
    // The limits 50 and 200 themselves count as readable. Navy averages about 43 and is dark,
    // yellow averages 170 and isn't counted, and #d4d4d4 averages 212 and is light.
    const brightness = (color.red + color.green + color.blue) / 3
    if (brightness >= 50 && brightness <= 200) continue
    risk.total += 1
    risk[brightness < 50 ? 'dark' : 'light'] += 1
  }
  return risk
}

/** Removes text colours; backgrounds and other styles are kept. */
export function stripTextColors(html: string): string {
  if (!html) return html
  const body = parseInertHtml(html)
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) {
    element.style.removeProperty('color')
    // An element that had only a text colour would otherwise keep an empty attribute.
    if (!element.getAttribute('style')?.trim()) element.removeAttribute('style')
  }
  for (const font of body.querySelectorAll('font[color]')) font.removeAttribute('color')
  return body.innerHTML
}
