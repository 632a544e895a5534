/*
 * Checks which addresses count as remote images: plain web addresses pass, while attachment paths,
 * document extensions, data addresses, an uppercase scheme and missing values are refused.
 */
import { expect, it } from 'vitest'
import { isLocalizableImageUrl } from './localizeImage'

it.each([
  ['https://a.example/b.png', true],
  ['http://a.example/picture?id=1', true],
  ['HTTPS://a.example/b.png', false],
  ['https://a.example/b.PDF', false],
  ['https://notes.example/api/attachments/1', false],
  ['/api/attachments/1', false],
  ['data:image/png;base64,AA==', false],
  ['https://', false],
  [undefined, false],
])('%s can be saved as an attachment: %s', (src, expected) => {
  expect(isLocalizableImageUrl(src)).toBe(expected)
})
