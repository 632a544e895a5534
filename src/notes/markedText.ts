interface TextPiece {
  text: string
  isMarked: boolean
}

/** The usual output of the server: text with `mark` elements that aren't nested. */
const simpleMarkup = /^[^<]*(?:<mark>[^<]*<\/mark>[^<]*)*$/
const otherEntity = /&(?!(?:amp|lt|gt|quot);)/
const entities: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' }

/**
 * Reads a title or excerpt from the server, in which `mark` elements surround the matches. Text with other elements is
 * parsed in an inert document, of which only the text is used; the usual form is read without one, which is faster.
 */
export function readMarkedText(html: string | null | undefined): TextPiece[] {
  if (html && simpleMarkup.test(html) && !otherEntity.test(html)) {
    return html.split(/<\/?mark>/).flatMap((piece, index) => {
      const text = piece.replace(/&(?:amp|lt|gt|quot);/g, (character) => entities[character] ?? character)
      // After the split, marked text is at odd indexes.
      return text ? { text, isMarked: index % 2 === 1 } : []
    })
  }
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
