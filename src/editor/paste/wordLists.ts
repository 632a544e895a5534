interface ListNumber {
  number: number
  /** The `type` attribute of `<ol>` for letters and Roman numerals. */
  type?: string
}

/** The index of a character is its value. */
const chineseNumbers = [
  '〇一二三四五六七八九',
  '零壹贰叁肆伍陆柒捌玖',
  ' 甲乙丙丁戊己庚辛壬癸',
  ' 子丑寅卯辰巳午未申酉戌亥',
]
const chineseUnits: Record<string, number> = { 十: 10, 拾: 10, 百: 100, 佰: 100 }
const chineseDigits = [...chineseNumbers, ...Object.keys(chineseUnits)].join('').replaceAll(' ', '')
const numberPattern = new RegExp(`\\d+(?:st|nd|rd|th)?|[a-z]+|[${chineseDigits}]+`, 'gi')

export const wordListItems = 'p[style*="mso-list"]'

/** Word writes list items as paragraphs: label as text, level as `mso-list`. Items keep their numbers. */
export function buildWordLists(root: Element): void {
  /** The current list and its parents, outermost first. */
  let lists: { element: Element; level: number }[] = []
  for (const paragraph of root.querySelectorAll(wordListItems)) {
    const level = Number(/mso-list:[^;]*\blevel(\d)/i.exec(paragraph.getAttribute('style') ?? '')?.[1])
    if (!level) continue
    const marker = paragraph.querySelector('[style*="mso-list"]')
    const label = marker?.textContent?.trim() ?? ''
    const numbers = parseLabel(label)
    const kind = numbers.length > 0 ? 'ol' : 'ul'
    // A label such as "Note:" is neither a number nor a bullet, and is kept as text.
    if (kind === 'ul' && /\p{L}[\p{L}\p{P}]/u.test(label)) marker?.replaceWith(`${label} `)
    else marker?.remove()
    if (paragraph.previousElementSibling !== lists[0]?.element) lists = []
    lists = lists.filter(
      (list) => list.level < level || (list.level === level && continuesList(list.element, kind, numbers)),
    )
    if (lists.at(-1)?.level !== level) {
      const element = root.ownerDocument.createElement(kind)
      const [{ number, type } = { number: 1 }] = numbers
      if (number !== 1) element.setAttribute('start', String(number))
      if (type) element.setAttribute('type', type)
      const parentItem = lists.at(-1)?.element.lastElementChild
      if (parentItem) parentItem.append(element)
      else paragraph.before(element)
      lists.push({ element, level })
    }
    const item = root.ownerDocument.createElement('li')
    lists.at(-1)?.element.append(item)
    paragraph.removeAttribute('style')
    item.append(paragraph)
  }
}

function continuesList(list: Element, kind: string, numbers: readonly ListNumber[]): boolean {
  const next = Number(list.getAttribute('start') ?? 1) + list.childElementCount
  const listType = list.getAttribute('type') ?? undefined
  return (
    list.localName === kind &&
    (kind === 'ul' || numbers.some(({ number, type }) => number === next && type === listType))
  )
}

/** Possible values of labels such as "5.", "1.5.", "e)", "（五）" and "⑤", most likely first: "i" is 1 or 9. */
function parseLabel(label: string): ListNumber[] {
  // Converts circled, bracketed and full-width characters to plain ones.
  const plain = label.normalize('NFKC')
  // In symbol fonts single letters are bullets.
  if (/^[a-z]$/i.test(plain)) return []
  const numeral = plain.match(numberPattern)?.at(-1) ?? ''
  if (/^\d/.test(numeral)) return [{ number: Number.parseInt(numeral, 10) }]
  if (!/^[a-z]*$/i.test(numeral)) return [{ number: readChinese(numeral) }]
  const lowerCase = numeral.toLowerCase()
  const [roman, letter] = numeral === lowerCase ? ['i', 'a'] : ['I', 'A']
  const letters = lowerCase.length === 1 ? [{ number: lowerCase.charCodeAt(0) - 96, type: letter }] : []
  return /^[ivx]+$/.test(lowerCase) ? [{ number: readRoman(lowerCase), type: roman }, ...letters] : letters
}

function readChinese(numeral: string): number {
  let sum = 0
  let number = 0
  for (const character of numeral) {
    const unit = chineseUnits[character]
    if (unit) {
      sum += (number || 1) * unit
      number = 0
    } else number = 10 * number + Math.max(...chineseNumbers.map((characters) => characters.indexOf(character)))
  }
  return sum + number
}

function readRoman(numeral: string): number {
  const values = [...numeral].map((letter) => ({ i: 1, v: 5, x: 10 })[letter] ?? 0)
  return values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
}
