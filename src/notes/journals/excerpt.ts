/**
 * Reduces stored note content to plain text, and cuts that to an excerpt. Text supplied by the
 * caller wins unless it is blank; otherwise the content is walked as a JSON document, or stripped
 * of Markdown marks if it doesn't parse.
 */
const blockTypes = ['paragraph', 'heading', 'blockquote', 'listItem', 'taskItem', 'codeBlock']

export function notePlainText(content: string, contentText = ''): string {
  let text = contentText.trim()
  if (!text && content.trim()) {
    try {
      const out: string[] = []
      collectDocText(JSON.parse(content), out)
      text = out.join('')
    } catch {
      text = content
        .replace(/^#{1,6}\s+/gm, '')
        .replace(/\[([^\][]*)\]\([^()]*\)/g, '$1')
        .replace(/[*_`>~-]/g, '')
    }
  }
  return text
    .replace(/\r\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

interface DocNode {
  type?: unknown
  text?: unknown
  content?: unknown
}

/** Collects the text of a rich-text document, one line per block. */
function collectDocText(node: unknown, out: string[]): void {
  if (!node || typeof node !== 'object') return
  const { type, text, content } = node as DocNode
  if (typeof text === 'string') out.push(text)
  if (Array.isArray(content)) for (const child of content) collectDocText(child, out)
  // Pushed after the children, so a paragraph inside a list item ends with two breaks. Longer runs
  // are cut to two by the caller.
  if (blockTypes.includes(String(type))) out.push('\n')
}

export function excerptNoteContent(content: string, contentText = '', limit = 800): string {
  const text = notePlainText(content, contentText)
  // The ellipsis comes on top of the limit: 900 characters can give 801.
  return text.length <= limit ? text : `${text.slice(0, limit).trimEnd()}…`
}
