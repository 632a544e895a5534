/** Joiners that join no emoji. */
export const looseJoiner =
  /(?<!\p{Extended_Pictographic}|\p{Emoji_Modifier}|\uFE0F)\u200D|\u200D(?!\p{Extended_Pictographic})/gu

/** Takes away the characters without width that come with pasted text. A joined emoji keeps its joiners. */
export function stripInvisibles(text: string): string {
  if (!/\uFEFF|\u200B|\u200C|\u200D/.test(text)) return text
  return text.replace(looseJoiner, '').replace(/\u200B|\u200C|\uFEFF/g, '')
}
