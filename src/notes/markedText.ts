interface TextPiece {
  text: string
  isMarked: boolean
}

/**
 * A title or excerpt of the server, in which `mark` elements stand around what was found. It is read in an inert document
 * and leaves it as text, so nothing else in it can act.
 */
export function readMarkedText(html: string | null | undefined): TextPiece[] {
  const { body } = new DOMParser().parseFromString(html ?? '', 'text/html')
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  const pieces: TextPiece[] = []
  while (texts.nextNode()) {
    const { nodeValue, parentElement } = texts.currentNode
    pieces.push({ text: nodeValue ?? '', isMarked: parentElement?.closest('mark') != null })
  }
  return pieces
}

export function stripHtmlTags(html: string | null | undefined): string {
  return readMarkedText(html)
    .map(({ text }) => text)
    .join('')
}
