/* Converts formulas of web pages to LaTeX if they only contain MathML. */

const escaped: Record<string, string> = {
  '\\': '\\backslash ',
  '^': '\\hat{}',
  '~': '\\sim ',
  '−': '-',
  '\u2061': '', // invisible operators, such as function application
  '\u2062': '',
  '\u2063': '',
  '\u2064': '',
}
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
const pairs = ['()', '[]', '{}', '||', '⟨⟩', '⌊⌋', '⌈⌉']
const openings = /^[([{|⟨⌊⌈]$/
const withLimits = /^(?:\\operatorname\*|[∑∏∐⋃⋂⋁⋀⨁⨂])/

export function latexOf(element: Element): string {
  const parts = [...element.children]
  const all = () => parts.map(latexOf).join('')
  const part = (index: number) => (parts[index] ? latexOf(parts[index]) : '')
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
      return /^[a-z]{2,}$/i.test(text) ? operator(text, element) : escapeCharacters(text)
    case 'mn':
      return escapeCharacters(text)
    case 'ms':
    case 'mtext':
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
      return `${base(part(0))}^{${part(1)}}`
    case 'msub':
      return `${base(part(0))}_{${part(1)}}`
    case 'msubsup':
    case 'mmultiscripts':
      return `${base(part(0))}_{${part(1)}}^{${part(2)}}`
    case 'munder':
      return withLimits.test(part(0)) ? `${part(0)}_{${part(1)}}` : `\\underset{${part(1)}}{${part(0)}}`
    case 'mover': {
      const accent = accents[parts[1]?.textContent?.trim() ?? '']
      if (accent) return `\\${accent}{${part(0)}}`
      return withLimits.test(part(0)) ? `${part(0)}^{${part(1)}}` : `\\overset{${part(1)}}{${part(0)}}`
    }
    case 'munderover':
      return withLimits.test(part(0))
        ? `${part(0)}_{${part(1)}}^{${part(2)}}`
        : `\\overset{${part(2)}}{\\underset{${part(1)}}{${part(0)}}}`
    case 'mtable':
      return `\\begin{matrix}${parts.map(latexOf).join(' \\\\ ')}\\end{matrix}`
    case 'mtr':
    case 'mlabeledtr':
      return parts.map(latexOf).join(' & ')
    case 'mfenced': {
      const [open, close] = [element.getAttribute('open') ?? '(', element.getAttribute('close') ?? ')']
      return (
        escapeCharacters(open) +
        parts.map(latexOf).join(escapeCharacters(element.getAttribute('separators')?.trim().charAt(0) ?? ',')) +
        escapeCharacters(close)
      )
    }
    default:
      return parts.length > 0 ? (withGrowingBrackets(parts) ?? all()) : escapeCharacters(text)
  }
}

/** Uses `\left` and `\right` for brackets around tall content. The opening brace of a case distinction has no partner. */
function withGrowingBrackets([open, ...parts]: Element[]): string | undefined {
  const last = parts.at(-1)
  const [begin, end] = [open, last].map((part) => (part?.localName === 'mo' ? (part.textContent?.trim() ?? '') : null))
  const inner = end === null ? parts : parts.slice(0, -1)
  const isTall = inner.some((part) => part.matches('mtable, mfrac') || part.querySelector('mtable, mfrac'))
  const isPair = end ? pairs.includes(`${begin}${end}`) : inner.length === 1 && inner[0]?.localName === 'mtable'
  const containsBracket = inner.some(({ textContent }) => [begin, end].includes(textContent?.trim() ?? ''))
  if (!begin || !isTall || !isPair || containsBracket || !openings.test(begin)) return undefined
  return `\\left${escapeCharacters(begin)}${inner.map(latexOf).join('')}\\right${escapeCharacters(end || '.')}`
}

/** Adds braces where needed: LaTeX rejects double superscripts. */
const base = (latex: string) => (/^(?:.|\\operatorname\{\w+\}|\d+)$/su.test(latex) ? latex : `{${latex}}`)

function operator(name: string, element: Element): string {
  const hasLimits =
    /^(?:lim|max|min|sup|inf|limsup|liminf|argmax|argmin)$/.test(name) &&
    /^munder/.test(element.parentElement?.localName ?? '')
  return `\\operatorname${hasLimits ? '*' : ''}{${name}}`
}

const escapeCharacters = (text: string) =>
  text.replace(/[\\^~−\u2061-\u2064{}#$%&_]/g, (character) => escaped[character] ?? `\\${character}`)
