/** Prefixes in the alt text of images that show a formula or a diagram. The source follows. */
export const altPrefixes = { formula: 'LaTeX: ', formulaBlock: 'LaTeX (display): ', diagram: 'Mermaid: ' }

interface PictureSource {
  kind: keyof typeof altPrefixes
  source: string
}

export function readPictureSource(description = ''): PictureSource | undefined {
  const kinds = Object.keys(altPrefixes) as PictureSource['kind'][]
  const kind = kinds.find((known) => description.startsWith(altPrefixes[known]))
  return kind && { kind, source: description.slice(altPrefixes[kind].length) }
}
