/** Lines end as they do in notes, whatever system they come from. */
export const withLineFeeds = (text: string) => (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text)
