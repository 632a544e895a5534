import { parseCsv } from '@/lib/parseCsv'

/** Files above this are read only in part. */
export const TEXT_PREVIEW_RANGE_THRESHOLD = 2 * 2 ** 20
export const TEXT_PREVIEW_RANGE_BYTES = 200 * 1024
const maxRows = 1000
/** Matches numbers outside of strings; strings are matched as a whole. */
const numberOrString = /"(?:[^"\\]|\\.)*"|-?\d[\d.eE+-]*/g

/** Returns no rows if the text is empty or too long for a table. `isPartial`: the text may end inside a quoted cell. */
export function splitDelimitedRows(text: string, separator: string, isPartial = false): string[][] {
  const parsed = parseCsv(text, separator) ?? (isPartial ? parseCsv(`${text}"`, separator) : undefined)
  const rows = parsed ?? splitLines(text).map((line) => line.split(separator))
  return rows.length > maxRows ? [] : rows
}

/** Detects the separator. Spreadsheets use semicolons in languages with decimal commas. */
export function getSeparator(text: string): ';' | ',' {
  const [head = ''] = text.split('\n', 1)
  return head.split(';').length > head.split(',').length ? ';' : ','
}

const splitLines = (text: string) => text.split(/\r?\n/).filter(Boolean)

/** Indents JSON by two spaces. Returns it unchanged if parsing would alter values such as very long numbers. */
export function prettyPrintJson(text: string): string {
  try {
    const value = JSON.parse(text)
    const printed = JSON.stringify(value, null, 2)
    return hasSameNumbers(text, printed) ? printed : text
  } catch {
    return text
  }
}

function hasSameNumbers(before: string, after: string): boolean {
  const findNumbers = (text: string) => (text.match(numberOrString) ?? []).filter((token) => !token.startsWith('"'))
  const [original, printed] = [findNumbers(before), findNumbers(after)]
  // 1.0 may become 1, but long integers must not lose digits.
  return (
    original.length === printed.length &&
    original.every((number, index) => number === printed[index] || !/\d{16}/.test(number))
  )
}
