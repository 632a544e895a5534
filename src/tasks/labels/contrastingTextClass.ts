/** The text colour with the better contrast on a user-defined background colour. */
export function contrastingTextClass(color: string): string {
  const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255)
  const [red = 0, green = 0, blue = 0] = channels.map((value) =>
    value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4,
  )
  const brightness = 0.2126 * red + 0.7152 * green + 0.0722 * blue
  // White has the better contrast up to here.
  return brightness > 0.19 ? 'text-(--pm-on-highlight)' : 'text-white'
}
