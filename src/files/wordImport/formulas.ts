/*
 * Turns the formula XML in the ids of anchors into LaTeX, held by elements with `data-math-block`
 * or `data-math-inline`. `restoreFormulas` parses the XML, `toMathMl` walks its tree recursively
 * and builds MathML as strings, and `mathMlToLatex` converts the result. Since markup is joined as
 * strings, text has to be escaped where it enters them.
 */
import { escapeHtmlText } from '@/content/escapeHtml'
import { mathMlToLatex } from '@/content/mathMl'
import { parseInertHtml } from '@/content/richTextHtml'
import { formulaPrefix } from './bookmarks'

/*
 * Converts Word's formulas. The Word converter ignores them, so their XML is passed in the names of bookmarks and
 * parsed afterwards on the main thread, since workers have no DOM.
 */

const mathNamespace = 'http://schemas.openxmlformats.org/officeDocument/2006/math'
const wordNamespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
/** Replaces the bookmarks with formulas. Those on their own line become blocks. */
export function restoreFormulas(body: HTMLElement): void {
  for (const anchor of body.querySelectorAll(`a[id^="${formulaPrefix}"]`)) {
    // The ids hold XML without namespace declarations, so the wrapper has to bind the prefixes, or
    // parsing would fail.
    const xml = `<f xmlns:m="${mathNamespace}" xmlns:w="${wordNamespace}">${anchor.id.slice(formulaPrefix.length)}</f>`
    const { documentElement } = new DOMParser().parseFromString(xml, 'text/xml')
    const latex = findFormulas(documentElement).map(officeMathToLatex).filter(Boolean).join(' \\quad ')
    const parent = anchor.parentElement
    // A display formula becomes a block if nothing else is in its paragraph, because the whole
    // paragraph is replaced then. Next to other text it stays inline, so that the text isn't lost.
    const isBlock = parent?.nodeName === 'P' && parent.childNodes.length === 1 && anchor.id.includes('<m:oMathPara')
    const formula = body.ownerDocument.createElement(isBlock ? 'div' : 'span')
    formula.setAttribute(isBlock ? 'data-math-block' : 'data-math-inline', 'true')
    formula.dataset.latex = formula.textContent = latex
    if (!latex) anchor.remove()
    else if (isBlock) parent.replaceWith(formula)
    else anchor.replaceWith(formula)
  }
}

const findFormulas = (root: Element) => [...root.getElementsByTagName('m:oMath')]

function officeMathToLatex(math: Element): string {
  const [root] = parseInertHtml(`<math>${childrenToMathMl(math)}</math>`).children
  return root ? mathMlToLatex(root) : ''
}

const childrenToMathMl = (element: Element | undefined): string => [...(element?.children ?? [])].map(toMathMl).join('')

/** Converts the children to a single element, which most MathML elements require. */
function childrenToSingleElement(element: Element | undefined): string {
  // The markup is parsed again just to count its top-level elements. "x" gives a single `mi` and
  // is returned as it is, while "2x" gives `mn` and `mi` and needs an `mrow`. Empty content also
  // gets an `mrow`, so that the second argument of a fraction doesn't move to the first place.
  const parts = childrenToMathMl(element)
  return parseInertHtml(`<math>${parts}</math>`).firstElementChild?.childElementCount === 1
    ? parts
    : `<mrow>${parts}</mrow>`
}

const createOperator = (text: string) => `<mo>${escapeHtmlText(text)}</mo>`

function toMathMl(element: Element): string {
  const find = (name: string) => [...element.children].find(({ localName }) => localName === name)
  const child = (name: string) => childrenToSingleElement(find(name))
  // Settings are in a child named after the element, such as `fPr` for `f`.
  const settings = find(`${element.localName}Pr`)
  function getValue(name: string): string | undefined {
    const found = [...(settings?.children ?? [])].find(({ localName }) => localName === name)
    // A setting without a value gives an empty string and a missing one `undefined`. Callers apply
    // their defaults with `??`, so an explicitly empty bracket stays empty.
    return found && (found.getAttribute('m:val') ?? '')
  }
  // A setting counts as set if it is present without a value, hence the empty alternative in the
  // pattern. A missing one is read as "0".
  const isSet = (name: string) => /^(?:1|on|true|)$/.test(getValue(name) ?? '0')
  const isEmpty = (name: string) => !find(name)?.textContent?.trim()
  switch (element.localName) {
    case 'r':
      return convertRun(element)
    case 't':
      return `<mtext>${escapeHtmlText(element.textContent ?? '')}</mtext>`
    case 'f': {
      const type = getValue('type')
      // Linear and skewed fractions are written on one line with a slash. Those without a bar
      // become a table with two rows.
      if (type === 'lin' || type === 'skw') return `<mrow>${child('num')}${createOperator('/')}${child('den')}</mrow>`
      return type === 'noBar'
        ? createTable([[find('num')], [find('den')]])
        : `<mfrac>${child('num')}${child('den')}</mfrac>`
    }
    // `mroot` expects the radicand before the degree, the reverse of their order in Word.
    case 'rad':
      return isSet('degHide') || isEmpty('deg')
        ? `<msqrt>${child('e')}</msqrt>`
        : `<mroot>${child('e')}${child('deg')}</mroot>`
    case 'sSup':
      return `<msup>${child('e')}${child('sup')}</msup>`
    case 'sSub':
      return `<msub>${child('e')}${child('sub')}</msub>`
    case 'sSubSup':
      return `<msubsup>${child('e')}${child('sub')}${child('sup')}</msubsup>`
    // MathML scripts follow their base, so scripts in front of a symbol are attached to an empty
    // row.
    case 'sPre':
      return `<msubsup><mrow></mrow>${child('sub')}${child('sup')}</msubsup>${child('e')}`
    case 'nary': {
      const operator = createOperator(getValue('chr') ?? '∫')
      const [hasSub, hasSup] = [!isEmpty('sub'), !isEmpty('sup')]
      const below = hasSub ? child('sub') : ''
      const above = hasSup ? child('sup') : ''
      // The element name follows from the limits that have content: both give `msubsup`, a lower
      // one alone gives `msub`, and without limits the bare operator is used.
      const name = `m${hasSub ? 'sub' : ''}${hasSup ? 'sup' : ''}`
      return (name === 'm' ? operator : `<${name}>${operator}${below}${above}</${name}>`) + child('e')
    }
    case 'd': {
      // Operands are joined with the separator, so a and b with default settings give (a|b). An
      // empty opening or closing character leaves out that bracket.
      const operands = [...element.children].filter(({ localName }) => localName === 'e').map(childrenToMathMl)
      const [begin, separator, end] = [getValue('begChr') ?? '(', getValue('sepChr') ?? '|', getValue('endChr') ?? ')']
      return `<mrow>${begin && createOperator(begin)}${operands.join(createOperator(separator))}${end && createOperator(end)}</mrow>`
    }
    case 'func':
      return `${child('fName')}${child('e')}`
    case 'limLow':
      return `<munder>${child('e')}${child('lim')}</munder>`
    case 'limUpp':
      return `<mover>${child('e')}${child('lim')}</mover>`
    case 'acc':
      // Combining accents are replaced by spacing ones from the table below. Others are used
      // unchanged, and a missing character means a circumflex.
      return `<mover>${child('e')}${createOperator(spacingAccents[getValue('chr') ?? '\u0302'] ?? getValue('chr') ?? '^')}</mover>`
    case 'bar':
      return getValue('pos') === 'top'
        ? `<mover>${child('e')}${createOperator('¯')}</mover>`
        : `<munder>${child('e')}${createOperator('_')}</munder>`
    case 'groupChr': {
      const name = getValue('pos') === 'top' ? 'mover' : 'munder'
      return `<${name}>${child('e')}${createOperator(getValue('chr') ?? '⏟')}</${name}>`
    }
    case 'eqArr':
      return createTable([...element.children].filter(({ localName }) => localName === 'e').map((line) => [line]))
    case 'm':
      return createTable(
        [...element.children].filter(({ localName }) => localName === 'mr').map(({ children }) => [...children]),
      )
    default:
      // Unknown elements are skipped but their children kept, so text inside unsupported wrappers
      // survives. Property elements give nothing.
      return element.localName.endsWith('Pr') ? '' : childrenToMathMl(element)
  }
}

/** Spacing accents for Word's combining ones. */
const spacingAccents: Record<string, string> = {
  '\u0302': '^',
  '\u0303': '~',
  '\u0304': '¯',
  '\u0305': '¯',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u20d7': '→',
}

/**
 * A missing cell becomes an empty one, so rows keep their number of columns.
 */
const createTable = (rows: readonly (readonly (Element | undefined)[])[]) =>
  `<mtable>${rows.map((cells) => `<mtr>${cells.map((cell) => `<mtd>${childrenToMathMl(cell)}</mtd>`).join('')}</mtr>`).join('')}</mtable>`

/** Converts a run of symbols. Upright words are function names, others are separate variables. */
function convertRun(run: Element): string {
  const text = [...run.children]
    .filter(({ localName }) => localName === 't')
    .map(({ textContent }) => textContent)
    .join('')
  const settings = [...run.children].find(({ localName }) => localName === 'rPr')
  const hasSetting = (name: string, value?: string) =>
    [...(settings?.children ?? [])].some(
      (setting) => setting.localName === name && (!value || setting.getAttribute('m:val') === value),
    )
  if (hasSetting('nor')) return `<mtext>${escapeHtmlText(text)}</mtext>`
  const isFunctionName = hasSetting('sty', 'p') || run.parentElement?.localName === 'fName'
  // In equation arrays, "&" marks alignment points and isn't part of the formula, so it is dropped
  // below.
  const isInEquationArray = run.closest('eqArr') !== null
  // Splits the text into symbols without spaces. "sin2x" gives sin, 2 and x if it is upright,
  // otherwise s, i, n, 2 and x. Decimal numbers such as "3.14" stay whole in both cases. Numbers
  // and letters can't contain markup, so operators alone are escaped.
  const parts = text.match(isFunctionName ? /\d+(?:[.,]\d+)*|[a-z]+|\S/giu : /\d+(?:[.,]\d+)*|\S/gu) ?? []
  return parts
    .filter((part) => !(isInEquationArray && part === '&'))
    .map((part) =>
      /^\d/.test(part) ? `<mn>${part}</mn>` : /^\p{L}/u.test(part) ? `<mi>${part}</mi>` : createOperator(part),
    )
    .join('')
}
