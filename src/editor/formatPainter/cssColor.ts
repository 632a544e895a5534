const alpha = String.raw`(?:\s*,\s*(?:0|1|0?\.\d+))?`
const rgb = new RegExp(String.raw`^rgba?\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})${alpha}\s*\)$`)
const hsl = new RegExp(
  String.raw`^hsla?\(\s*-?\d{1,3}(?:\.\d+)?\s*,\s*(\d{1,3}(?:\.\d+)?)%\s*,\s*(\d{1,3}(?:\.\d+)?)%${alpha}\s*\)$`,
)

/** Returns the colour in lower case; null if it is invalid or a colour name other than "transparent". */
export function normalizeCssColor(value: unknown): string | null {
  const color = typeof value === 'string' ? value.trim().toLowerCase() : ''
  if (!color || color.length > 64) return null
  function within(match: RegExpExecArray | null, max: number): boolean {
    return match?.slice(1).every((part) => Number(part) <= max) ?? false
  }
  const isColor =
    color === 'transparent' ||
    /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/.test(color) ||
    within(rgb.exec(color), 255) ||
    within(hsl.exec(color), 100)
  return isColor ? color : null
}
