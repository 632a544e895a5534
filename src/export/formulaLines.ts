import { forceStyles } from './tables'

/** Lets a long formula wrap between its parts. */
export function breakFormula(typeset: HTMLElement): void {
  forceStyles(typeset, { 'white-space': 'normal' })
  // Keeps exponents from touching the fractions of the line above.
  for (const part of typeset.querySelectorAll<HTMLElement>('.katex-base')) forceStyles(part, { margin: '0.5em 0' })
}
