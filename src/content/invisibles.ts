/** Zero-width joiners outside of emoji sequences. */
export const looseJoiner =
  /(?<!\p{Extended_Pictographic}|\p{Emoji_Modifier}|\uFE0F)\u200D|\u200D(?!\p{Extended_Pictographic})/gu

/** Removes zero-width characters, as they occur in pasted text. Keeps the joiners of emoji. */
export function stripInvisibles(text: string): string {
  if (!/\uFEFF|\u200B|\u200C|\u200D/.test(text)) return text
  return text.replace(looseJoiner, '').replace(/\u200B|\u200C|\uFEFF/g, '')
}
