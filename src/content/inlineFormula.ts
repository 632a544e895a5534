/** Currency prefixes. "$5 or US$ 6" contains prices, no formula. */
const currency = String.raw`(?:\b(?:US|HK|NZ|AU|CA|NT|SG)|[a-z,，\u4e00-\u9fff]\s[ACS])`

/** A formula within a sentence, shared by all Markdown parsers and the editor. Its only group is the LaTeX source. */
export const inlineFormula = String.raw`\$(?!\d[^$\n]*${currency}\$)([^\s$]|[^\s$][^$\n]*?[^\s$])\$`

export const inlineFormulas = new RegExp(String.raw`(?<![\\$\w])${inlineFormula}(?![\w$])`, 'g')
