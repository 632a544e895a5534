import { expect, it } from 'vitest'
import { buildPdf } from './pdfFile'

it('links lie where the picture shows them, and each object where the file says', async () => {
  const links = [{ address: 'https://example.org/a_(b)', left: 0, top: 0, right: 95, bottom: 19 }]
  const picture = { content: { jpeg: new Blob(['jpeg']) }, width: 190, height: 380 }
  const pages = [
    { ...picture, links },
    { ...picture, links: [] },
  ]
  const text = await buildPdf(pages, 'Plan').text()
  expect(text).toContain('/Annots [10 0 R]')
  expect(text).toContain(
    '/Rect [28.35 759.69 297.64 813.54] /Border [0 0 0] /A << /S /URI /URI (https://example.org/a_\\(b\\))',
  )
  for (const [number, [, offset]] of [...text.matchAll(/^(\d{10}) 00000 n/gm)].entries()) {
    expect(text.slice(Number(offset))).toMatch(new RegExp(`^${number + 1} 0 obj`))
  }
})
