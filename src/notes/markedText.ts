interface TextPiece {
  text: string
  isMarked: boolean
}

/** What our server writes: text, its four signs, and marks around text. */
const marksAlone = /^[^<]*(?:<mark>[^<]*<\/mark>[^<]*)*$/
const otherSign = /&(?!(?:amp|lt|gt|quot);)/
const signs: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"' }

/**
 * A title or excerpt of the server, in which `mark` elements stand around what was found. Anything but these is read in an
 * inert document and leaves it as text, so nothing else in it can act. That takes a while, and searches find hundreds.
 */
export function readMarkedText(html: string | null | undefined): TextPiece[] {
  if (html && marksAlone.test(html) && !otherSign.test(html)) {
    return html.split(/<\/?mark>/).flatMap((piece, index) => {
      const text = piece.replace(/&(?:amp|lt|gt|quot);/g, (sign) => signs[sign] ?? sign)
      // What stands in marks is at the odd places.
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
