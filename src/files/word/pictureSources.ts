/** How the description of a picture begins that shows a formula or a diagram. Its source follows. */
export const sourceMarks = { formula: 'LaTeX: ', formulaBlock: 'LaTeX (display): ', diagram: 'Mermaid: ' }

interface PictureSource {
  kind: keyof typeof sourceMarks
  source: string
}

export function readPictureSource(description = ''): PictureSource | undefined {
  const kinds = Object.keys(sourceMarks) as PictureSource['kind'][]
  const kind = kinds.find((known) => description.startsWith(sourceMarks[known]))
  return kind && { kind, source: description.slice(sourceMarks[kind].length) }
}
