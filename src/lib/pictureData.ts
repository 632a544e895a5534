/*
 * Finds pictures that a text contains as data URLs. The data is matched in parts of 50,000 characters: a single pattern
 * for all of it can overflow the stack of the regular-expression engine.
 */

const headerPattern = /data:image\/[\w.+-]+;base64,/gi
const dataPattern = /[A-Za-z0-9+/]{1,50000}/y
const paddingPattern = /=*/y

export interface PictureData {
  from: number
  to: number
  /** Base64. */
  data: string
}

export function listPictureData(text: string): PictureData[] {
  const found: PictureData[] = []
  for (const { index, 0: head } of text.matchAll(headerPattern)) {
    const start = index + head.length
    let to = start
    for (dataPattern.lastIndex = start; dataPattern.test(text); ) to = dataPattern.lastIndex
    if (to === start) continue
    paddingPattern.lastIndex = to
    paddingPattern.test(text)
    to = paddingPattern.lastIndex
    found.push({ from: index, to, data: text.slice(start, to) })
  }
  return found
}

/** `replace` returns the new text, or undefined to keep the picture. `pictures`: by default, all of the text. */
export function replacePictureData(
  text: string,
  replace: (picture: PictureData, index: number) => string | undefined,
  pictures: readonly PictureData[] = listPictureData(text),
): string {
  let result = ''
  let position = 0
  for (const [index, picture] of pictures.entries()) {
    const { from, to } = picture
    result += text.slice(position, from) + (replace(picture, index) ?? text.slice(from, to))
    position = to
  }
  return result + text.slice(position)
}

/** For word counts and search: pictures shrink to "data:". */
export const withoutPictureData = (text: string) => replacePictureData(text, () => 'data:')
