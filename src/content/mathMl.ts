/* Converts formulas of web pages to LaTeX if they only contain MathML. */

const latexOfCharacter: Record<string, string> = {
  '\\': '\\backslash ',
  '^': '\\hat{}',
  '~': '\\sim ',
  '−': '-',
  '\u2061': '', // invisible operators, such as function application
  '\u2062': '',
  '\u2063': '',
  '\u2064': '',
}
/**
 * Keyed by the text of the second child of `mover`. Other characters are stacked with `\overset`
 * or written as an upper limit.
 */
const accents: Record<string, string> = {
  '¯': 'overline',
  '‾': 'overline',
  '^': 'hat',
  ˆ: 'hat',
  '~': 'tilde',
  '˜': 'tilde',
  '→': 'vec',
  '⃗': 'vec',
  '˙': 'dot',
  '⏞': 'overbrace',
}
/**
 * Opening and closing character in one string, to be compared with both brackets joined.
 */
const bracketPairs = ['()', '[]', '{}', '||', '⟨⟩', '⌊⌋', '⌈⌉']
const openingBracket = /^[([{|⟨⌊⌈]$/
/**
 * Tested against converted LaTeX, not against the element, so it depends on the starred form that
 * `operatorToLatex` writes.
 */
const operatorWithLimits = /^(?:\\operatorname\*|[∑∏∐⋃⋂⋁⋀⨁⨂])/

/**
 * Works recursively: each case asks for the children it needs. A missing child becomes an empty
 * string, so `mfrac` with only a 1 gives `\frac{1}{}` instead of failing.
 */
export function mathMlToLatex(element: Element): string {
  const parts = [...element.children]
  const all = () => parts.map(mathMlToLatex).join('')
  const part = (index: number) => (parts[index] ? mathMlToLatex(parts[index]) : '')
  const text = element.textContent?.trim().replace(/\s+/g, ' ') ?? ''
  switch (element.localName) {
    case 'annotation':
    case 'annotation-xml':
    case 'mphantom':
    case 'none':
    case 'mprescripts':
      return ''
    case 'semantics':
      return part(0)
    case 'mi':
    case 'mo':
      // Names of two or more Latin letters become upright operators, such as `sin`. A single
      // letter remains a variable, and LaTeX would set `sin` without a command as a product of
      // three.
      return /^[a-z]{2,}$/i.test(text) ? operatorToLatex(text, element) : escapeCharacters(text)
    case 'mn':
      return escapeCharacters(text)
    case 'ms':
    case 'mtext':
      // `text` is trimmed and only decides whether there is content. The output starts from the
      // untrimmed text, since blanks at the ends separate words from the formula: ` of {all} `
      // becomes `\text{ of all }`.
      return text
        ? `\\text{${element.textContent
            ?.replace(/\s+/g, ' ')
            .replace(/[\\{}$^~]/g, '')
            .replace(/[#%&_]/g, '\\$&')}}`
        : '\\ '
    case 'mspace':
      return '\\ '
    case 'mfrac':
      return `\\frac{${part(0)}}{${part(1)}}`
    case 'msqrt':
      return `\\sqrt{${all()}}`
    case 'mroot':
      return `\\sqrt[${part(1)}]{${part(0)}}`
    case 'msup':
      return `${addBracesIfNeeded(part(0))}^{${part(1)}}`
    case 'msub':
      return `${addBracesIfNeeded(part(0))}_{${part(1)}}`
    case 'msubsup':
    case 'mmultiscripts':
      return `${addBracesIfNeeded(part(0))}_{${part(1)}}^{${part(2)}}`
    case 'munder':
      return operatorWithLimits.test(part(0)) ? `${part(0)}_{${part(1)}}` : `\\underset{${part(1)}}{${part(0)}}`
    case 'mover': {
      // Looked up before the limits, so an arrow over v gives `\vec{v}` rather than `\overset`.
      const accent = accents[parts[1]?.textContent?.trim() ?? '']
      if (accent) return `\\${accent}{${part(0)}}`
      return operatorWithLimits.test(part(0)) ? `${part(0)}^{${part(1)}}` : `\\overset{${part(1)}}{${part(0)}}`
    }
    case 'munderover':
      return operatorWithLimits.test(part(0))
        ? `${part(0)}_{${part(1)}}^{${part(2)}}`
        : `\\overset{${part(2)}}{\\underset{${part(1)}}{${part(0)}}}`
    case 'mtable':
      return `\\begin{matrix}${parts.map(mathMlToLatex).join(' \\\\ ')}\\end{matrix}`
    case 'mtr':
    case 'mlabeledtr':
      return parts.map(mathMlToLatex).join(' & ')
    case 'mfenced': {
      // Missing attributes mean round brackets and a comma, but an empty attribute stays empty,
      // since `??` only replaces null. The first separator is used for all gaps.
      const [open, close] = [element.getAttribute('open') ?? '(', element.getAttribute('close') ?? ')']
      return (
        escapeCharacters(open) +
        parts.map(mathMlToLatex).join(escapeCharacters(element.getAttribute('separators')?.trim().charAt(0) ?? ',')) +
        escapeCharacters(close)
      )
    }
    default:
      // Handles `math`, `mrow` and unknown elements. Children are simply joined unless the
      // brackets around them have to grow.
      return parts.length > 0 ? (withGrowingBrackets(parts) ?? all()) : escapeCharacters(text)
  }
}

/** Uses `\left` and `\right` for brackets around tall content. The brace of a case distinction is never closed. */
function withGrowingBrackets([open, ...parts]: Element[]): string | undefined {
  const last = parts.at(-1)
  // Null means that the child is missing or no operator, which differs from the empty string of an
  // empty `mo`. Only null keeps the last child as content.
  const [begin, end] = [open, last].map((part) => (part?.localName === 'mo' ? (part.textContent?.trim() ?? '') : null))
  const inner = end === null ? parts : parts.slice(0, -1)
  const isTall = inner.some((part) => part.matches('mtable, mfrac') || part.querySelector('mtable, mfrac'))
  // Without a closing bracket, only a single table counts, as in a case distinction.
  const isPair = end ? bracketPairs.includes(`${begin}${end}`) : inner.length === 1 && inner[0]?.localName === 'mtable'
  // In `(a)\frac{1}{2}(b)` the first and last bracket look like a pair but aren't one. A further
  // bracket of the same kind in between therefore prevents growing.
  const containsBracket = inner.some(({ textContent }) => [begin, end].includes(textContent?.trim() ?? ''))
  // The check for an opening bracket matters when there is no closing one: an equals sign before a
  // table must not follow `\left`.
  if (!begin || !isTall || !isPair || containsBracket || !openingBracket.test(begin)) return undefined
  // LaTeX requires a `\right` for each `\left`; the dot is an invisible bracket.
  return `\\left${escapeCharacters(begin)}${inner.map(mathMlToLatex).join('')}\\right${escapeCharacters(end || '.')}`
}

/** Adds braces where needed: LaTeX rejects double superscripts. */
const addBracesIfNeeded = (latex: string) => (/^(?:.|\\operatorname\{\w+\}|\d+)$/su.test(latex) ? latex : `{${latex}}`)

function operatorToLatex(name: string, element: Element): string {
  const hasLimits =
    /^(?:lim|max|min|sup|inf|limsup|liminf|argmax|argmin)$/.test(name) &&
    /^munder/.test(element.parentElement?.localName ?? '')
  return `\\operatorname${hasLimits ? '*' : ''}{${name}}`
}

/**
 * Characters without an entry get a backslash, so `%` becomes `\%`. With `||` instead of `??`, the
 * invisible operators, whose entry is empty, would get one too.
 */
const escapeCharacters = (text: string) =>
  text.replace(/[\\^~−\u2061-\u2064{}#$%&_]/g, (character) => latexOfCharacter[character] ?? `\\${character}`)
