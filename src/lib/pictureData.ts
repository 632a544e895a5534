/*
 * Pictures that stand in a text as data, found part by part: a single pattern for all of one may run out of stack, since the
 * engine saves memory by marking each character as soon as a process holds many patterns.
 */

const beginning = /data:image\/[\w.+-]+;base64,/gi
const part = /[A-Za-z0-9+/]{1,50000}/y
const padding = /=*/y

interface PictureData {
  from: number
  to: number
  /** Base64. */
  data: string
}

export function listPictureData(text: string): PictureData[] {
  const found: PictureData[] = []
  for (const { index, 0: head } of text.matchAll(beginning)) {
    const start = index + head.length
    let to = start
    for (part.lastIndex = start; part.test(text); ) to = part.lastIndex
    if (to === start) continue
    padding.lastIndex = to
    padding.test(text)
    to = padding.lastIndex
    found.push({ from: index, to, data: text.slice(start, to) })
  }
  return found
}

/** `replace` gives what stands there instead; undefined leaves the picture. */
export function replacePictureData(
  text: string,
  replace: (picture: PictureData, index: number) => string | undefined,
): string {
  let result = ''
  let at = 0
  for (const [index, picture] of listPictureData(text).entries()) {
    const { from, to } = picture
    result += text.slice(at, from) + (replace(picture, index) ?? text.slice(from, to))
    at = to
  }
  return result + text.slice(at)
}

/** What is left to read for people. */
export const withoutPictureData = (text: string) => replacePictureData(text, () => 'data:')
