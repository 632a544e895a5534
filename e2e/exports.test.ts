/*
 * Exports notes from the browser as Word, PDF, Markdown, PNG and SVG, and inspects the downloaded
 * bytes or how they render. Most tests store a note through the API, open a page, pick a format
 * from the note's context menu and catch the download. SVG exports are then loaded in a separate
 * page and measured there, while the PNG test reads single pixels. The tests share one world, and
 * the last one stops its server for good, so a test that needs the server has to come before it.
 */
import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Promise.all starts the waiting before it calls act, since a download that began earlier would be
 * missed. The path is available only once the download has finished, so the bytes are complete.
 */
async function saved(page: Page, act: () => Promise<unknown>): Promise<{ name: string; bytes: Buffer }> {
  const [download] = await Promise.all([page.waitForEvent('download', { timeout: 30_000 }), act()])
  return { name: download.suggestedFilename(), bytes: await readFile(await download.path()) }
}

/**
 * Stores the given blocks directly as a document, which allows content that is awkward to type,
 * such as a rotated image. Callers do this before they open the page that exports the note.
 */
async function write(title: string, ...content: object[]): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const text = JSON.stringify({ type: 'doc', content })
  const body = { notebookId: notebook?.id, title, content: text, contentText: '', contentFormat: 'tiptap-json' }
  return world.request<Note>('/notes', { method: 'POST', body })
}

/**
 * The title matches any part of a row's text, regardless of case. Titles in this file must
 * therefore not occur in another note's row, or Playwright refuses the ambiguous click.
 */
async function choose(page: Page, title: string, format: string): Promise<void> {
  await page.locator('[role=option][data-note-id]', { hasText: title }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Export...' }).click()
  await page.getByRole('menuitem', { name: format }).click()
}

it('includes a pasted image in the Word document', async () => {
  const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
  await write('Orchard', { type: 'image', attrs: { src: `data:image/png;base64,${pixel}` } })
  const page = await world.open()
  const word = await saved(page, () => choose(page, 'Orchard', 'Export as Word'))
  // A Word document is a ZIP archive, which stores the names of its entries uncompressed, so the
  // image's path can be found without unpacking.
  expect(word.bytes.includes('word/media/image1.png')).toBe(true)
})

it('reports an image that the PDF cannot show', async () => {
  // The image data breaks off after a few characters, so it cannot be decoded. The PDF must be
  // saved all the same, and the message identifies the picture by its alternative text.
  await write('Pruning', { type: 'image', attrs: { src: 'data:image/png;base64,iVBORw0K', alt: 'Plum tree' } })
  const page = await world.open()
  await saved(page, () => choose(page, 'Pruning', 'Export as PDF'))
  await page.getByText(/1 picture could not be loaded.*Plum tree/s).waitFor()
})

/** Opens the note's exported SVG in a window without the application's styles. */
async function openDrawing(title: string): Promise<Page> {
  const page = await world.open()
  await choose(page, title, 'Export as PNG')
  const dialog = page.getByRole('dialog', { name: 'Export note as image' })
  await dialog.getByText('SVG', { exact: true }).click()
  const drawing = await saved(page, () => dialog.getByRole('button', { name: 'Export', exact: true }).click())
  await page.close()
  const alone = await world.browser.newPage()
  // Answers each request with the drawing, so the host in the address below need not exist.
  // Whatever the drawing tries to load over the network gets SVG bytes as well.
  await alone.route('**/*', (route) => route.fulfill({ contentType: 'image/svg+xml', body: drawing.bytes }))
  await alone.goto('http://drawing.test/')
  return alone
}

it('renders exported formulas correctly outside the application, including tall brackets', async () => {
  const latex = '\\left(\\frac{\\frac{a}{b}}{c}\\right)^n \\begin{pmatrix}1\\\\2\\\\3\\end{pmatrix}'
  await write('Interest', { type: 'mathBlock', attrs: { latex } })
  const alone = await openDrawing('Interest')
  const look = await alone.evaluate(async () => {
    await document.fonts.ready
    // KaTeX's style sheet makes this element a table cell. Without those styles it would be
    // displayed inline and tall brackets would fall apart.
    const line = document.querySelector('.vlist') as Element
    return [getComputedStyle(line).display, [...document.fonts].filter(({ status }) => status === 'error').length]
  })
  // The zero stands for fonts that failed. A font that is linked instead of embedded would receive
  // the drawing's bytes and end in the error state.
  expect(look).toEqual(['table-cell', 0])
  await alone.close()
})

it('exports rotated images without overlap, rendered diagrams and wrapped code', async () => {
  const wide = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="400" height="100"/>')}`
  const code = (language: string, text: string) => ({
    type: 'codeBlock',
    attrs: { language },
    content: [{ type: 'text', text }],
  })
  // The two code blocks differ in purpose: the first must become a picture, and the second is a
  // single line of 500 characters that has to wrap.
  await write(
    'Map',
    { type: 'paragraph', content: [{ type: 'image', attrs: { src: wide, rotation: 90 } }] },
    code('mermaid', 'graph LR\n  A --> B'),
    code('text', 'long '.repeat(100)),
  )
  const alone = await openDrawing('Map')
  const look = await alone.evaluate(() => {
    // These rectangles include transforms, so the picture of 400 by 100 measures 100 by 400 after
    // its turn. A transform alone reserves no extra height, and the diagram would then overlap the
    // picture.
    const [turned, diagram] = [...document.querySelectorAll('img')].map((picture) => picture.getBoundingClientRect())
    const code = document.querySelector('pre') as Element
    return {
      turned: turned && [turned.width, turned.height].map(Math.round),
      isDiagramBelow: turned !== undefined && diagram !== undefined && diagram.top >= turned.bottom,
      blocksOfCode: document.querySelectorAll('pre').length,
      isCodeWhole: code.scrollWidth <= code.clientWidth,
    }
  })
  // One block of code is left because the Mermaid source has been replaced by its diagram, the
  // second img.
  expect(look).toEqual({ turned: [100, 400], isDiagramBelow: true, blocksOfCode: 1, isCodeWhole: true })
  await alone.close()
})

it('draws the box of a finished task and each line of code in images', async () => {
  const text = (text: string) => [{ type: 'text', text }]
  const task = (checked: boolean) => ({
    type: 'taskItem',
    attrs: { checked },
    content: [{ type: 'paragraph', content: text('Water') }],
  })
  // The third line begins with a tab, so the image has to keep both line breaks and indentation to
  // show three lines.
  await write(
    'Watering',
    { type: 'taskList', content: [task(true), task(false)] },
    { type: 'codeBlock', content: text('xx\nxx\n\txx') },
  )
  const page = await world.open()
  await choose(page, 'Watering', 'Export as PNG')
  const dialog = page.getByRole('dialog', { name: 'Export note as image' })
  const picture = await saved(page, () => dialog.getByRole('button', { name: 'Export', exact: true }).click())
  const url = `data:image/png;base64,${picture.bytes.toString('base64')}`
  // The browser decodes the PNG here, so that the test can read its pixels from a canvas.
  const look = await page.evaluate(async (url) => {
    const picture = new Image()
    picture.src = url
    // Width and height are 0 until the picture has been decoded.
    await picture.decode()
    const { width, height } = picture
    const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')
    context?.drawImage(picture, 0, 0)
    const margin = 64
    /** The number of separate groups of rows that contain such a pixel. Rows in the code block end with a dark one. */
    function countGroups(matches: (red: number, blue: number, isInCode: boolean) => boolean): number {
      // Each row becomes one boolean. The pixel data holds four values per pixel: red, green, blue
      // and alpha.
      const rows = Array.from({ length: height }, (_, y) => {
        const pixels = context?.getImageData(margin, y, width - 2 * margin, 1).data ?? []
        // Fourth from the end is the red value of the row's last pixel, which tells the dark code
        // block from the light page.
        const isInCode = (pixels.at(-4) ?? 0) < 50
        // Only each fourth value is a red one, and the blue of the same pixel is two places
        // further on.
        return pixels.some((red, index) => index % 4 === 0 && matches(red, pixels[index + 2] ?? 0, isInCode))
      })
      // Counts the rows where a group starts: false, true, true, false, true gives 2. The first
      // row has no predecessor and counts if it matches.
      return rows.filter((isMatch, y) => isMatch && !rows[y - 1]).length
    }
    return {
      finishedTasks: countGroups((red, blue) => blue - red > 150),
      linesOfCode: countGroups((red, _, isInCode) => isInCode && red > 120),
    }
  }, url)
  // Only the checked task may have a strongly blue box, and dark rows must separate the three
  // lines of light text.
  expect(look).toEqual({ finishedTasks: 1, linesOfCode: 3 })
})

it('saves a diagram from dark mode with colours that are readable on white', async () => {
  const code = {
    type: 'codeBlock',
    attrs: { language: 'mermaid' },
    content: [{ type: 'text', text: 'graph LR\n  A --> B' }],
  }
  await write('Pipes', code)
  const page = await world.open()
  // Switches the page to dark before the diagram is drawn, so that its colours on screen are the
  // ones unsuitable for white paper.
  await page.evaluate(() => document.documentElement.classList.add('dark'))
  await page.locator('[role=option][data-note-id]', { hasText: 'Pipes' }).click()
  await page.locator('.mermaid-view').hover()
  const file = await saved(page, () => page.getByRole('button', { name: 'Download SVG' }).click())
  const drawing = file.bytes.toString()
  // A saved file has no page around it to supply custom properties, so colours have to be written
  // out.
  expect(drawing).not.toMatch(/var\(|color\(/)
  const lines = /class="edgePaths"[^>]* stroke="rgb\((\d+), (\d+), (\d+)\)"/.exec(drawing)?.slice(1).map(Number)
  // The largest channel decides: rgb(51, 51, 51) gives 51 and passes. If the pattern finds
  // nothing, the fallback of 255 makes the test fail.
  expect(Math.max(...(lines ?? [255]))).toBeLessThan(128)
})

it('fits a wide table and a long formula on the page without cutting off numbers', async () => {
  const cell = (text: string) => ({
    type: 'tableCell',
    content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
  })
  const row = (name: string, text: string) => ({
    type: 'tableRow',
    content: [name, ...Array.from({ length: 13 }, () => text)].map(cell),
  })
  const latex = Array.from({ length: 60 }, (_, power) => `a_{${power}}x^{${power}}`).join('+')
  // With the name in front, each row has 14 cells. The amount offers several places for an
  // unwanted break, such as the space before the currency sign.
  const table = { type: 'table', content: [row('Item', 'Month'), row('Transportation', '1,234.5 €')] }
  await write('Budget', table, { type: 'mathBlock', attrs: { latex } })
  const alone = await openDrawing('Budget')
  const look = await alone.evaluate(async () => {
    await document.fonts.ready
    const page = document.querySelector('.sorna-note-image-export-body') as Element
    const range = document.createRange()
    // Counts lines of text by the bottom edges of their rectangles. Dividing by 8 merges small
    // differences: 100 and 101 both give 13, while 120 gives 15 and counts as a second line.
    const linesOf = (cell: Element) => {
      range.selectNodeContents(cell)
      return new Set([...range.getClientRects()].map(({ bottom }) => Math.round(bottom / 8))).size
    }
    // One extra pixel tolerates fractions in the layout.
    const edge = page.getBoundingClientRect().right + 1
    return {
      cutAmounts: [...document.querySelectorAll('td p')].filter((text) => linesOf(text) > 1).length,
      partsBeyond: [...document.querySelectorAll('.katex-base, td')].filter(
        (part) => part.getBoundingClientRect().right > edge,
      ).length,
    }
  })
  expect(look).toEqual({ cutAmounts: 0, partsBeyond: 0 })
  await alone.close()
})

it('exports the latest text as Markdown, and offline as PDF and image', async () => {
  const { page } = await openNewNote(world, 'Harvest', 'tiptap-json')
  await editor(page).click()
  await page.keyboard.type('Ten apples <b and 3 * 4')
  const text = await saved(page, () => choose(page, 'Harvest', 'Export as Markdown'))
  expect(text.name).toBe('Harvest.md')
  // "<b" could start an HTML tag and is escaped, whereas an asterisk between spaces cannot start
  // emphasis and stays as typed. Excluding "#" from the front matter allows further fields there.
  expect(text.bytes.toString()).toMatch(/^---\ntitle: "Harvest"\n[^#]*---\nTen apples \\<b and 3 \* 4$/)

  await world.stopServer()
  await editor(page).click()
  // Typed while the server is down, so both exports below have to work from what the browser
  // holds.
  await page.keyboard.type('Pears. ')
  const paper = await saved(page, () => choose(page, 'Harvest', 'Export as PDF'))
  expect([paper.name, paper.bytes.subarray(0, 5).toString()]).toEqual(['Harvest.pdf', '%PDF-'])
  await choose(page, 'Harvest', 'Export as PNG')
  const dialog = page.getByRole('dialog', { name: 'Export note as image' })
  const picture = await saved(page, () => dialog.getByRole('button', { name: 'Export', exact: true }).click())
  // A PNG begins with a byte that is not text, followed by these three letters.
  expect([picture.name, picture.bytes.subarray(1, 4).toString()]).toEqual(['Harvest.png', 'PNG'])
  await page.getByRole('dialog', { name: 'Export complete' }).getByRole('button', { name: 'Close' }).last().click()
})
