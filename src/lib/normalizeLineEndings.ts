/** Lines end as they do in notes, whatever system they come from. */
export const normalizeLineEndings = (text: string) => (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text)
