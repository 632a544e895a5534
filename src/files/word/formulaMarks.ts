/** How the description of a picture begins that shows a formula. Its source follows. */
export const formulaMarks = { inline: 'LaTeX: ', block: 'LaTeX (display): ' }

export function readFormula(description: string | undefined): { latex: string; isBlock: boolean } | undefined {
  const [mark, display] = /^LaTeX( \(display\))?: /.exec(description ?? '') ?? []
  return mark ? { latex: (description ?? '').slice(mark.length), isBlock: display !== undefined } : undefined
}
