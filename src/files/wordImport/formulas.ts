import { escapeHtmlText } from '@/content/escapeHtml'
import { latexOf } from '@/content/mathMl'
import { parseInertHtml } from '@/content/richTextHtml'
import { formulaMark } from './marks'

/*
 * Converts Word's formulas. The Word converter ignores them, so their XML is passed in the names of bookmarks and
 * parsed afterwards on the main thread, since workers have no DOM.
 */

const office = 'http://schemas.openxmlformats.org/officeDocument/2006/math'
const word = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
/** Replaces the bookmarks with formulas. Those on their own line become blocks. */
export function readFormulas(body: HTMLElement): void {
  for (const mark of body.querySelectorAll(`a[id^="${formulaMark}"]`)) {
    const xml = `<f xmlns:m="${office}" xmlns:w="${word}">${mark.id.slice(formulaMark.length)}</f>`
    const { documentElement } = new DOMParser().parseFromString(xml, 'text/xml')
    const latex = formulasIn(documentElement).map(latexOfOffice).filter(Boolean).join(' \\quad ')
    const line = mark.parentElement
    const isBlock = line?.nodeName === 'P' && line.childNodes.length === 1 && mark.id.includes('<m:oMathPara')
    const drawn = body.ownerDocument.createElement(isBlock ? 'div' : 'span')
    drawn.setAttribute(isBlock ? 'data-math-block' : 'data-math-inline', 'true')
    drawn.dataset.latex = drawn.textContent = latex
    if (!latex) mark.remove()
    else if (isBlock) line.replaceWith(drawn)
    else mark.replaceWith(drawn)
  }
}

const formulasIn = (root: Element) => [...root.getElementsByTagName('m:oMath')]

function latexOfOffice(math: Element): string {
  const [root] = parseInertHtml(`<math>${all(math)}</math>`).children
  return root ? latexOf(root) : ''
}

const all = (element: Element | undefined): string => [...(element?.children ?? [])].map(mathMlOf).join('')

/** Converts the children to a single element, which most MathML elements require. */
function row(element: Element | undefined): string {
  const parts = all(element)
  return parseInertHtml(`<math>${parts}</math>`).firstElementChild?.childElementCount === 1
    ? parts
    : `<mrow>${parts}</mrow>`
}

const sign = (text: string) => `<mo>${escapeHtmlText(text)}</mo>`

function mathMlOf(element: Element): string {
  const find = (name: string) => [...element.children].find(({ localName }) => localName === name)
  const part = (name: string) => row(find(name))
  const settings = find(`${element.localName}Pr`)
  /** Returns undefined if the setting is missing. */
  function setting(name: string): string | undefined {
    const found = [...(settings?.children ?? [])].find(({ localName }) => localName === name)
    return found && (found.getAttribute('m:val') ?? '')
  }
  const isSet = (name: string) => /^(?:1|on|true|)$/.test(setting(name) ?? '0')
  const isEmpty = (name: string) => !find(name)?.textContent?.trim()
  switch (element.localName) {
    case 'r':
      return runOf(element)
    case 't':
      return `<mtext>${escapeHtmlText(element.textContent ?? '')}</mtext>`
    case 'f': {
      const type = setting('type')
      if (type === 'lin' || type === 'skw') return `<mrow>${part('num')}${sign('/')}${part('den')}</mrow>`
      return type === 'noBar' ? table([[find('num')], [find('den')]]) : `<mfrac>${part('num')}${part('den')}</mfrac>`
    }
    case 'rad':
      return isSet('degHide') || isEmpty('deg')
        ? `<msqrt>${part('e')}</msqrt>`
        : `<mroot>${part('e')}${part('deg')}</mroot>`
    case 'sSup':
      return `<msup>${part('e')}${part('sup')}</msup>`
    case 'sSub':
      return `<msub>${part('e')}${part('sub')}</msub>`
    case 'sSubSup':
      return `<msubsup>${part('e')}${part('sub')}${part('sup')}</msubsup>`
    case 'sPre':
      return `<msubsup><mrow></mrow>${part('sub')}${part('sup')}</msubsup>${part('e')}`
    case 'nary': {
      const operator = sign(setting('chr') ?? '∫')
      const [hasSub, hasSup] = [!isEmpty('sub'), !isEmpty('sup')]
      const below = hasSub ? part('sub') : ''
      const above = hasSup ? part('sup') : ''
      const name = `m${hasSub ? 'sub' : ''}${hasSup ? 'sup' : ''}`
      return (name === 'm' ? operator : `<${name}>${operator}${below}${above}</${name}>`) + part('e')
    }
    case 'd': {
      const inner = [...element.children].filter(({ localName }) => localName === 'e').map(all)
      const [begin, parting, end] = [setting('begChr') ?? '(', setting('sepChr') ?? '|', setting('endChr') ?? ')']
      return `<mrow>${begin && sign(begin)}${inner.join(sign(parting))}${end && sign(end)}</mrow>`
    }
    case 'func':
      return `${part('fName')}${part('e')}`
    case 'limLow':
      return `<munder>${part('e')}${part('lim')}</munder>`
    case 'limUpp':
      return `<mover>${part('e')}${part('lim')}</mover>`
    case 'acc':
      return `<mover>${part('e')}${sign(accents[setting('chr') ?? '\u0302'] ?? setting('chr') ?? '^')}</mover>`
    case 'bar':
      return setting('pos') === 'top'
        ? `<mover>${part('e')}${sign('¯')}</mover>`
        : `<munder>${part('e')}${sign('_')}</munder>`
    case 'groupChr': {
      const name = setting('pos') === 'top' ? 'mover' : 'munder'
      return `<${name}>${part('e')}${sign(setting('chr') ?? '⏟')}</${name}>`
    }
    case 'eqArr':
      return table([...element.children].filter(({ localName }) => localName === 'e').map((line) => [line]))
    case 'm':
      return table(
        [...element.children].filter(({ localName }) => localName === 'mr').map(({ children }) => [...children]),
      )
    default:
      return element.localName.endsWith('Pr') ? '' : all(element)
  }
}

/** Spacing accents for Word's combining ones. */
const accents: Record<string, string> = {
  '\u0302': '^',
  '\u0303': '~',
  '\u0304': '¯',
  '\u0305': '¯',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u20d7': '→',
}

const table = (rows: readonly (readonly (Element | undefined)[])[]) =>
  `<mtable>${rows.map((cells) => `<mtr>${cells.map((cell) => `<mtd>${all(cell)}</mtd>`).join('')}</mtr>`).join('')}</mtable>`

/** Converts a run of symbols. Upright words are function names, others are separate variables. */
function runOf(run: Element): string {
  const text = [...run.children]
    .filter(({ localName }) => localName === 't')
    .map(({ textContent }) => textContent)
    .join('')
  const settings = [...run.children].find(({ localName }) => localName === 'rPr')
  const has = (name: string, value?: string) =>
    [...(settings?.children ?? [])].some(
      (setting) => setting.localName === name && (!value || setting.getAttribute('m:val') === value),
    )
  if (has('nor')) return `<mtext>${escapeHtmlText(text)}</mtext>`
  const isName = has('sty', 'p') || run.parentElement?.localName === 'fName'
  const isLined = run.closest('eqArr') !== null
  const parts = text.match(isName ? /\d+(?:[.,]\d+)*|[a-z]+|\S/giu : /\d+(?:[.,]\d+)*|\S/gu) ?? []
  return parts
    .filter((part) => !(isLined && part === '&'))
    .map((part) => (/^\d/.test(part) ? `<mn>${part}</mn>` : /^\p{L}/u.test(part) ? `<mi>${part}</mi>` : sign(part)))
    .join('')
}
