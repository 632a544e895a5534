/*
 * Builds a small .docx in memory, imports it through the browser while requests are made to fail,
 * retries, and exports the note again. Playwright routes decide which requests fail, the API shows
 * what the server has stored, and unzipping the download shows what the export holds. The steps
 * depend on each other: the retry starts from the half-finished import, and the export from the
 * note that the retry completes.
 */
import { readFileSync } from 'node:fs'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { createWorld, editor, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

/** A Word document with a heading, two images and a list. */
function wordFile(title: string): Buffer {
  const office = 'http://schemas.openxmlformats.org'
  // Both copies of this paragraph point to rId1, so the file has two drawings but one media part.
  const picture = `<w:p><w:r><w:drawing><wp:inline><wp:extent cx="952500" cy="952500"/><wp:docPr id="1" name="dot"/><a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip r:embed="rId1"/></pic:blipFill></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`
  // The title goes into the XML as it is, so it must not contain characters such as & or <.
  const body = `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>${title}</w:t></w:r></w:p>${picture}<w:p><w:r><w:t>between</w:t></w:r></w:p>${picture}`
  return Buffer.from(
    zipSync({
      '[Content_Types].xml': strToU8(
        `<Types xmlns="${office}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="png" ContentType="image/png"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
      ),
      '_rels/.rels': strToU8(
        `<Relationships xmlns="${office}/package/2006/relationships"><Relationship Id="rId1" Type="${office}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
      ),
      'word/_rels/document.xml.rels': strToU8(
        `<Relationships xmlns="${office}/package/2006/relationships"><Relationship Id="rId1" Type="${office}/officeDocument/2006/relationships/image" Target="media/image1.png"/></Relationships>`,
      ),
      'word/media/image1.png': Buffer.from(dot, 'base64'),
      'word/document.xml': strToU8(
        `<w:document xmlns:w="${office}/wordprocessingml/2006/main" xmlns:r="${office}/officeDocument/2006/relationships" xmlns:wp="${office}/drawingml/2006/wordprocessingDrawing" xmlns:a="${office}/drawingml/2006/main" xmlns:pic="${office}/drawingml/2006/picture"><w:body>${body}</w:body></w:document>`,
      ),
    }),
  )
}

it('imports a Word document with its images after a broken connection, and exports it with the latest text', async () => {
  const page = await world.open()
  const named = async () => (await world.request<Note[]>('/notes')).filter(({ title }) => title === 'Yearly report')

  // The upload of the second image fails, and so does the clean-up.
  let uploads = 0
  // Aborts exactly the second upload. The counter keeps rising, so the uploads of the retry pass
  // although this route stays in place.
  await page.route('**/api/attachments', (route) => (++uploads === 2 ? route.abort() : route.continue()))
  await page.route('**/api/notes/*', (route) =>
    ['DELETE', 'PUT'].includes(route.request().method()) ? route.abort() : route.continue(),
  )
  await page.getByRole('button', { name: 'New Note' }).first().click()
  // The listener has to exist before the click, or the event could fire unheard.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('menuitem', { name: 'Import Word Document' }).click()
  await (await chooser).setFiles({ name: 'report.docx', mimeType: '', buffer: wordFile('Yearly report') })
  const dialog = page.getByRole('dialog', { name: 'Word import failed' })
  await dialog.getByText('may still be in its folder').waitFor({ timeout: 15_000 })
  // One note is left over, because the request to delete it was aborted.
  expect(await named()).toHaveLength(1)

  await page.unroute('**/api/notes/*')
  await dialog.getByRole('button', { name: 'Try the same file again' }).click()
  await editor(page).getByText('between').waitFor({ timeout: 15_000 })
  // The retry must end with one note of this title: the leftover of the first attempt may not
  // remain beside a second one.
  const [note, ...others] = await named()
  expect(others).toEqual([])
  const { content } = await world.request<Note>(`/notes/${note?.id}`)
  // Both drawings need an uploaded source. Without a match, `match` returns null and the check
  // fails, too.
  expect(content.match(/"src":"\/api\/attachments\//g)).toHaveLength(2)

  await editor(page).getByText('between').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' and last words')
  // The export starts right after typing, without waiting for a save.
  await page.getByRole('option', { name: 'Yearly report' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Export...' }).hover()
  const download = page.waitForEvent('download')
  await page.getByRole('menuitem', { name: 'Export as Word' }).click()
  const parts = unzipSync(readFileSync(await (await download).path()))
  expect(strFromU8(parts['word/document.xml'] as Uint8Array)).toContain('between and last words')
  // Two images in the note, but one file in the export: equal images share a media part.
  expect(Object.keys(parts).filter((path) => path.startsWith('word/media/'))).toHaveLength(1)
})
