import { force } from './tables'

/** Lets a formula that is too long for its line go on in the next ones, between its parts. */
export function breakFormula(typeset: HTMLElement): void {
  force(typeset, { 'white-space': 'normal' })
  // Exponents would else touch the fractions of the line above.
  for (const part of typeset.querySelectorAll<HTMLElement>('.katex-base')) force(part, { margin: '0.5em 0' })
}
