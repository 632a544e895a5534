/*
 * Builds a small PDF of two pages and checks its text: the placement of an image, the area and
 * escaped address of a link, and the table of offsets.
 */
import { expect, it } from 'vitest'
import { buildPdf } from './pdfFile'

it('writes images and links at their positions, and correct object offsets', async () => {
  const links = [{ url: 'https://example.org/a_(b)', left: 0, top: 0, right: 95, bottom: 19 }]
  const whole = { content: { jpeg: new Blob(['jpeg']) }, left: 0, top: 0, width: 190, height: 380 }
  const photo = { ...whole, left: 95, top: 190, width: 19, height: 38 }
  const pages = [
    { width: 190, pictures: [whole, photo], links },
    { width: 190, pictures: [whole], links: [] },
  ]
  const text = await buildPdf(pages, 'Plan').text()
  // With a width of 190 pixels, a pixel is one millimetre or 2.8346 points, so 19 pixels give
  // 53.858.
  expect(text).toContain('q 53.858 0.000 0.000 107.717 297.638 ')
  expect(text).toContain(
    '/Rect [28.35 759.69 297.64 813.54] /Border [0 0 0] /A << /S /URI /URI (https://example.org/a_\\(b\\))',
  )
  // The pattern skips the free entry 0, so the first match belongs to object 1.
  for (const [number, [, offset]] of [...text.matchAll(/^(\d{10}) 00000 n/gm)].entries()) {
    expect(text.slice(Number(offset))).toMatch(new RegExp(`^${number + 1} 0 obj`))
  }
})
