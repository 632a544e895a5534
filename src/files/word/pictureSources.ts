/** Prefixes in the alt text of images that show a formula or a diagram. The source follows. */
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
