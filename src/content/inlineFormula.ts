/** What ends before a price: "$5 or US$ 6" holds no formula. */
const currency = String.raw`(?:\b(?:US|HK|NZ|AU|CA|NT|SG)|[a-z,，\u4e00-\u9fff]\s[ACS])`

/** A formula within a sentence, as all readers of Markdown and the editor know it; its source is the only group. */
export const inlineFormula = String.raw`\$(?!\d[^$\n]*${currency}\$)([^\s$]|[^\s$][^$\n]*?[^\s$])\$`

export const inlineFormulas = new RegExp(String.raw`(?<![\\$\w])${inlineFormula}(?![\w$])`, 'g')
