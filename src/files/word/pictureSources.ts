/** Prefixes in the alt text of images that show a formula or a diagram. The source follows. */
export const sourcePrefixes = { formula: 'LaTeX: ', formulaBlock: 'LaTeX (display): ', diagram: 'Mermaid: ' }

interface PictureSource {
  kind: keyof typeof sourcePrefixes
  source: string
}

export function readPictureSource(description = ''): PictureSource | undefined {
  const kinds = Object.keys(sourcePrefixes) as PictureSource['kind'][]
  const kind = kinds.find((known) => description.startsWith(sourcePrefixes[known]))
  return kind && { kind, source: description.slice(sourcePrefixes[kind].length) }
}
