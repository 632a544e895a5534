/*
 * Drives the Markdown editor in a browser against a running server, and judges the outcome mostly
 * by the note content the server has stored. The tests share one world, created before the first
 * and closed after the last, so notes of earlier tests stay in the list and titles have to differ.
 * A test usually creates its note by request, opens it in a page, types or clicks, and polls the
 * server, because a change is stored some time after it is typed. Input-method text and file drops
 * go through a DevTools session of the page.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

it('writes a Markdown note: a link to another note, dropped files, a box ticked in the preview', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const create = (title: string, content: string) =>
    world.request<Note>('/notes', {
      method: 'POST',
      body: { notebookId: notebook?.id, title, content, contentText: content, contentFormat: 'markdown' },
    })
  const read = async (id: string) => (await world.request<Note>(`/notes/${id}`)).content
  await create('Zebra', 'stripes')
  // The blank lines keep the four parts apart as blocks of their own, so that the drop, the typing
  // and the tick each have a separate target.
  const note = await create('Savanna', 'start\n\nmiddle\n\n- [ ] drink\n\nlast')
  const page = await world.open()
  await page.getByText('Savanna').first().click()
  // Matches a part of the line's text and is looked up anew at each use, so it still finds a line
  // after its text has grown, and also works for the note opened at the end.
  const line = (text: string) => page.locator('.cm-line', { hasText: text })

  await line('start').click()
  await page.keyboard.press('End')
  // Two choices follow, first the note and then how much of it to link. Each Enter waits until its
  // choice is on screen, since an earlier one could end up as a line break in the text.
  await page.keyboard.type(' [[Zeb')
  await page.locator('.ui-panel').getByText('Zebra', { exact: true }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Link the whole note').waitFor()
  await page.keyboard.press('Enter')
  // The link stores the 36-character id of the note instead of its title. As the line has to end
  // right behind it, a leftover of the typed "[[Zeb" would fail here.
  await expect.poll(() => read(note.id)).toMatch(/^start \[\[note:[0-9a-f-]{36}\]\]\n/)

  const middle = await line('middle').boundingBox()
  // The point lies 300 pixels right of the line's left edge and 10 below its top, so behind the
  // short word but still at the height of its line.
  await dropFiles(page, ['one.txt', 'two.txt', 'three.txt'], { x: (middle?.x ?? 0) + 300, y: (middle?.y ?? 0) + 10 })
  await line('last').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' words')
  // The dot doesn't match line breaks, so the three files have to stand on the line of "middle",
  // in the order they were dropped, which isn't the alphabetical one. The end of the pattern shows
  // that typing went on in the last line while the files were added.
  await expect.poll(() => read(note.id)).toMatch(/middle\[📎 one.*\[📎 two.*\[📎 three.*\n[\s\S]*last words$/)

  await page.getByTitle('Preview', { exact: true }).click()
  await page.locator('.sorna-md-preview input[type="checkbox"]').click()
  await expect.poll(() => read(note.id)).toContain('- [x] drink')
  // The source holds only an id, so finding "Zebra" here means that the preview looked up the
  // title. The click then has to open that note, whose text is awaited next.
  await page.locator('.sorna-md-preview').getByText('Zebra').click()
  await line('stripes').waitFor()
})

/** Drags files into the page. Unlike an event created by a script, the browser only drops them where the page allows it. */
async function dropFiles(page: Page, names: readonly string[], { x, y }: { x: number; y: number }): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'sorna-dropped-'))
  // Registered before the files are written, so the folder also goes if a later step fails. It
  // can't be removed at the end of this function, because the browser gets paths and the page may
  // still be reading the files.
  onTestFinished(() => rm(folder, { recursive: true }))
  const files = names.map((name) => join(folder, name))
  for (const file of files) await writeFile(file, basename(file).repeat(999))
  const devTools = await page.context().newCDPSession(page)
  const data = { items: [], files, dragOperationsMask: 1 }
  // The order matters: the page accepts the drag while it enters and moves over the target, and
  // without that the browser doesn't deliver the drop.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devTools.send('Input.dispatchDragEvent', { type, x, y, data })
  }
}

it('a word written on Android stays whole while another device changes the text above it', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  // The text ends with a space, so the word composed on the phone continues the last line.
  const content = 'above\n\nIt is '
  const body = { notebookId: notebook?.id, title: 'Weather', content, contentText: content, contentFormat: 'markdown' }
  const { id } = await world.request<Note>('/notes', { method: 'POST', body })
  const version = world.browser.version().split('.')[0]
  const userAgent = `Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${version}.0.0.0 Mobile Safari/537.36`
  const phone = await world.open({ userAgent, viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const other = await world.open()
  await phone.locator('[role=option][data-note-id]', { hasText: 'Weather' }).tap()
  await other.locator('[role=option][data-note-id]', { hasText: 'Weather' }).click()
  await phone.locator('.cm-content').tap()
  // Sets both carets before anything is typed: the phone's at the end of the note, the other
  // device's at the end of the first line, so the other's text moves the place where the phone is
  // writing.
  await phone.keyboard.press('Control+End')
  await other.locator('.cm-line', { hasText: 'above' }).click()
  await other.keyboard.press('End')

  const devTools = await phone.context().newCDPSession(phone)
  // Replaces the composed text step by step, as a phone keyboard does, and leaves the composition
  // open. With "won" and 1 it sends "w", "wo" and "won"; with "wonderful" and 4 it goes on from
  // "wond" to the whole word.
  const compose = async (word: string, from: number) => {
    for (let end = from; end <= word.length; end += 1) {
      await devTools.send('Input.imeSetComposition', {
        text: word.slice(0, end),
        selectionStart: end,
        selectionEnd: end,
      })
    }
  }
  await compose('won', 1)
  // Typed while "won" is still being composed. The wait below makes sure the phone has received
  // the change before the composition goes on, otherwise the test could pass without the two ever
  // meeting.
  await other.keyboard.type(' today')
  await phone.locator('.cm-line', { hasText: 'above today' }).waitFor()
  await compose('wonderful', 4)
  // Ends the composition with its final text. A composition that was broken off by the remote
  // change would leave "won" in the note as well as the whole word.
  await devTools.send('Input.insertText', { text: 'wonderful' })
  await phone.keyboard.type('!')
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${id}`)).content, { timeout: 15_000 })
    .toBe('above today\n\nIt is wonderful!')
})

it('lets the user write on behind a new link, a format and a cancelled annotation', async () => {
  const { page, note } = await openNewNote(world, 'River', 'markdown')
  const { keyboard } = page
  const devTools = await page.context().newCDPSession(page)
  await keyboard.type('river')
  // Selects the word just typed, so that Control+k turns it into the text of a link and the next
  // typing becomes its address.
  await keyboard.press('Control+Shift+ArrowLeft')
  await keyboard.press('Control+k')
  await keyboard.type('example.org/x')
  await devTools.send('Input.imeSetComposition', { text: 'he hai', selectionStart: 6, selectionEnd: 6 })
  await devTools.send('Input.insertText', { text: '和海' })
  await page.getByText('[river](https://example.org/x)和海').waitFor()
  await keyboard.type(' sea')
  // Selects only "sea", without the space before it. The button then moves the focus to the
  // annotation field, and Escape has to bring it back to the text.
  await keyboard.press('Control+Shift+ArrowLeft')
  await page.getByRole('button', { name: 'Add annotation' }).click()
  await page.getByPlaceholder('Enter an annotation').and(page.locator(':focus')).waitFor()
  await keyboard.press('Escape')
  await page.locator('.cm-content:focus').waitFor()
  // Makes "seas" of "sea": after the cancelled annotation the caret has to be behind the word,
  // since a selection left in place would be overwritten by this letter.
  await keyboard.type('s')
  await keyboard.press('Control+Shift+ArrowLeft')
  await page.getByRole('button', { name: 'Bold' }).first().click()
  // With "seas" in bold, the line break has to come behind the closing asterisks. Inside them it
  // would split the bold text over two lines.
  await keyboard.press('Enter')
  await keyboard.type('end')
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${note.id}`)).content, { timeout: 15_000 })
    .toBe('[river](https://example.org/x)和海 **seas**\nend')
})

it('a rich-text note too large for the editor can be read, stays as it is, and becomes Markdown', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  // 23 characters times 100 make a paragraph of 2,300, and 500 such paragraphs give about 1.15
  // million characters of text.
  const paragraph = 'Long years of writing. '.repeat(100)
  const textNode = { type: 'paragraph', content: [{ type: 'text', text: paragraph }] }
  const content = JSON.stringify({ type: 'doc', content: Array(500).fill(textNode) })
  const { id } = await world.request<Note>('/notes', {
    method: 'POST',
    body: {
      notebookId: notebook?.id,
      title: 'Chronicle',
      content,
      contentText: `${paragraph}\n`.repeat(500),
      contentFormat: 'tiptap-json',
    },
  })
  const read = () => world.request<Note>(`/notes/${id}`)
  const page = await world.open()
  await page.getByText('Chronicle').first().click()
  const convert = page.getByRole('button', { name: 'Convert to Markdown' })
  await convert.waitFor()
  // Version 1 is the proof that opening the note stored nothing, not even the same text in another
  // form.
  expect(await read()).toMatchObject({ version: 1, contentFormat: 'tiptap-json' })

  await convert.click()
  await page.locator('.cm-content').waitFor()
  const converted = await read()
  expect(converted.contentFormat).toBe('markdown')
  // Splitting gives one part more than there are sentences: 500 paragraphs of 100 sentences are
  // 50,000, hence 50,001 if the conversion lost or doubled none.
  expect(converted.content.split('Long years of writing.')).toHaveLength(50_001)
})

it('an embedded page gets its password: a shared note in its field, a page from elsewhere once it asks', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const create = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  const write = (title: string, content: string) =>
    create<Note>('/notes', {
      notebookId: notebook?.id,
      title,
      content,
      contentText: content,
      contentFormat: 'markdown',
    })
  const shared = await write('Recipe', 'Two eggs')
  const link = await create<{ shareToken: string }>('/shares', {
    noteId: shared.id,
    password: 'sesame',
    permission: 'view',
  })
  const page = await world.open()
  // Stands in for a foreign site, which needs no network this way. Its script answers the offer
  // with "ready", writes the password it is then sent into its field and confirms that, returning
  // the requestId so that the sender can match the answers.
  await page.route('http://elsewhere.test/**', (route) =>
    route.fulfill({
      contentType: 'text/html',
      body: `<input type="password"><script>
        addEventListener('message', ({ data: { type, requestId, password }, source, origin }) => {
          const answer = (fields) => source.postMessage({ requestId, ...fields }, origin)
          if (type === 'sorna:embed-password-offer') answer({ type: 'sorna:embed-password-ready' })
          if (type !== 'sorna:embed-password') return
          document.querySelector('input').value = password
          answer({ type: 'sorna:embed-password-applied', success: true })
        })</script>`,
    }),
  )
  // Each address carries its password in a parameter, "pwd" for the shared note and "code" for the
  // foreign page.
  const frames = [`/share/${link.shareToken}?pwd=sesame`, 'http://elsewhere.test/files?code=x7k2']
  await write('Cookbook', frames.map((src) => `<iframe src="${src}"></iframe>`).join('\n\n'))

  await page.locator('[role=option][data-note-id]', { hasText: 'Cookbook' }).click()
  await page.getByTitle('Preview', { exact: true }).click()
  // The numbers follow the order of the frames in the note: 0 is the shared note, 1 the page from
  // elsewhere.
  const [own, other] = [0, 1].map((index) => page.frameLocator('.embedded-frame iframe').nth(index))
  await page.getByText('Password filled in (not submitted)').waitFor()
  // The app fills the field but doesn't submit it, so the test presses Enter before the shared
  // text can appear.
  await own?.locator('input[type=password]').press('Enter')
  await own?.getByText('Two eggs').waitFor()
  await page.getByText('The page has filled it in (not submitted)').waitFor()
  // The foreign page fills its field only from a message, so this value must have come through the
  // exchange.
  expect(await other?.locator('input').inputValue()).toBe('x7k2')
})

it('on a phone the live preview keeps to the screen, and its last box can be ticked', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  // Twelve columns with long headings need far more than the 390 pixels of the screen. The block
  // around the table has to stay within them nevertheless.
  const cells = Array.from({ length: 12 }, (_, index) => `a long heading ${index}`).join(' | ')
  const content = `start\n\n| ${cells} |\n${'| --- '.repeat(12)}|\n\n- [ ] pack`
  const body = { notebookId: notebook?.id, title: 'Wide', content, contentText: content, contentFormat: 'markdown' }
  const { id } = await world.request<Note>('/notes', { method: 'POST', body })
  const page = await world.open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  await page.locator('[role=option][data-note-id]', { hasText: 'Wide' }).tap()
  await page.locator('[data-markdown-mobile-toolbar=compact]').getByRole('button', { name: 'More' }).tap()
  await page.locator('[data-markdown-mobile-toolbar=expanded]').getByRole('button', { name: 'Live preview' }).tap()
  const block = page.locator('.cm-live-preview-block', { has: page.locator('table') })
  await block.waitFor()
  expect((await block.boundingBox())?.width).toBeLessThanOrEqual(390)
  await page.locator('.cm-live-preview-block input[type=checkbox]').tap()
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${id}`)).content, { timeout: 15_000 })
    .toContain('[x] pack')
})

it('a click in the live preview puts the caret at the clicked letter, and other views show the same place', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  // Collects places where drawn text and source differ in length: "&amp;" is drawn as one
  // character but written with five, and markers of headings, bold text, quotes, tables, code and
  // formulas take up source only. The sixty paragraphs push the last line far off the screen.
  const content = [
    'start',
    '## A heading',
    'Tom &amp; Jerry, **bold** and [link](https://example.org/words) then words',
    '- [ ] peel',
    '- pear\n- plum ==ripe== juice\n  - nested',
    '> quoted\n> lines',
    '| a | 1 |\n| - | - |\n| 1 |  |\n| 1 | cell |\n| 1 | other |',
    '```js\nconst a = 1\n\n  return a\n```',
    'Formula $x^2$ behind',
    ...Array.from({ length: 60 }, (_, index) => `Paragraph ${index}`),
    'Far **below** here',
  ].join('\n\n')
  const body = { notebookId: notebook?.id, title: 'Clicks', content, contentText: content, contentFormat: 'markdown' }
  const { id } = await world.request<Note>('/notes', { method: 'POST', body })
  const page = await world.open()
  await page.locator('[role=option][data-note-id]', { hasText: 'Clicks' }).click()
  await page.getByTitle('Live preview', { exact: true }).click()
  const block = page.locator('.cm-live-preview-block')
  await block.first().waitFor()

  // Follows each change the test makes, so that a single comparison with the stored note covers
  // all the clicks.
  let expected = content
  /** Clicks before the letter at `offset` of the drawn text, and types there. */
  async function typeAt(text: string, offset: number, before: string): Promise<void> {
    const drawn = block.getByText(text).last()
    await expect
      .poll(async () => {
        // Blocks far from the visible part may not be in the page yet. Scrolling to the last one
        // that exists brings in further ones, until the text turns up.
        if ((await drawn.count()) === 0) await block.last().scrollIntoViewIfNeeded()
        return drawn.count()
      })
      .toBe(1)
    await drawn.scrollIntoViewIfNeeded()
    const { x, y } = await drawn.evaluate(
      (element, [text, offset]) => {
        // Formatting splits a block into several text nodes, so the one that contains the text is
        // searched for. The offset counts from the match within this node, which therefore has to
        // reach that far.
        const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
        while (walker.nextNode()) {
          const start = (walker.currentNode as Text).data.indexOf(text)
          if (start === -1) continue
          const range = document.createRange()
          range.setStart(walker.currentNode, start + offset)
          range.setEnd(walker.currentNode, start + offset + 1)
          const { left, top, height } = range.getBoundingClientRect()
          // One pixel inside the letter's left edge, at half its height, is nearer to the gap
          // before the letter than to the one behind it.
          return { x: left + 1, y: top + height / 2 }
        }
        throw new Error(`${text} is not drawn.`)
      },
      [text, offset] as const,
    )
    await page.mouse.click(x, y)
    await page.keyboard.type('§')
    // Only the first match is replaced, so "before" must not occur earlier in the note. For "A
    // heading" and 4, the click goes before the "a" of "heading", and "## A he" becomes "## A
    // he§".
    expected = expected.replace(before, `${before}§`)
  }
  // The block that was clicked last shows its source.
  await typeAt('A heading', 4, '## A he')
  await typeAt('Jerry,', 2, '&amp; Je')
  // Ticking a box leaves the caret where it is.
  await block.getByRole('checkbox').click()
  // Lands right behind the last "§" if ticking the box didn't move the caret.
  await page.keyboard.type('!')
  expected = expected.replace('&amp; Je§', '&amp; Je§!').replace('[ ] peel', '[x] peel')
  await typeAt('juice', 3, '== jui')
  await typeAt('bold', 2, '**bo')
  await typeAt('nested', 3, '- nes')
  await typeAt('then words', 6, ') then w')
  // The offset runs past the first line of the quote: six letters of "quoted", one line break and
  // two letters of "lines" make 9. In the source, "> " comes in between.
  await typeAt('quoted', 9, '> li')
  await typeAt('cell', 2, '| ce')
  await typeAt('return', 3, '  ret')
  await typeAt('behind', 2, '$ be')
  // The first click shows the source, which has another letter there.
  await block.getByText('other').dblclick({ position: { x: 20, y: 15 } })
  await page.keyboard.type('word')
  expected = expected.replace('other', 'word')
  await typeAt('below', 3, '**bel')
  const stored = async () => (await world.request<Note>(`/notes/${id}`)).content
  await expect.poll(stored, { timeout: 15_000 }).toBe(expected)

  for (const name of ['Preview', 'Source', 'Split']) {
    await page.getByTitle(name, { exact: true }).click()
    const line = page.getByText('Paragraph 50', { exact: true }).last()
    // "Paragraph 50" is ten blocks above the place of the last click, so it is on screen only if
    // the view opened there and not at the top.
    await expect.poll(async () => (await line.boundingBox())?.y, { message: name }).toSatisfy((y) => y > 0 && y < 900)
  }
  // The caret has to be still behind the last "§" after three changes of view.
  await page.keyboard.type('¶')
  await expect.poll(stored, { timeout: 15_000 }).toBe(expected.replace('**bel§', '**bel§¶'))
})

it('in the live preview, typing over selected lines or below code changes nothing else, also with an input method', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const content = 'top\n\nstart\n\n# One\nfirst\n\n- a\n- b\n\n```\nx\n\n```\n'
  const body = { notebookId: notebook?.id, title: 'Lines', content, contentText: content, contentFormat: 'markdown' }
  const { id } = await world.request<Note>('/notes', { method: 'POST', body })
  const page = await world.open()
  await page.locator('[role=option][data-note-id]', { hasText: 'Lines' }).click()
  await page.getByTitle('Live preview', { exact: true }).click()
  // Selects from the start of the line to the start of the next one, so the line break is part of
  // the selection and typing joins the next line on.
  const selectLine = async (text: string) => {
    await page.locator('.cm-content').getByText(text, { exact: true }).click()
    await page.keyboard.press('Home')
    await page.keyboard.press('Shift+ArrowDown')
  }
  await selectLine('top')
  // Extends the selection over the empty line, so "top" and both breaks go. Typing "re" in their
  // place makes "restart" of "start", the line selected next.
  await page.keyboard.press('Shift+ArrowDown')
  await page.keyboard.type('re')
  await selectLine('restart')
  await page.keyboard.type('xy')
  const devTools = await page.context().newCDPSession(page)
  const compose = async () => {
    for (const text of ['n', 'ni']) {
      await devTools.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    }
    await devTools.send('Input.insertText', { text: '你' })
  }
  // The item goes with its marker and line break, and the composed character takes the place of
  // all that, directly above the empty line's break before the code.
  await selectLine('b')
  await compose()
  await page.keyboard.press('Control+End')
  await compose()
  // Opens a code block that is never closed, so the next composition happens below empty lines of
  // code at the very end of the note.
  await page.keyboard.type('\n```\ny\n\n\n')
  await compose()
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${id}`)).content, { timeout: 15_000 })
    .toBe('xy\n# One\nfirst\n\n- a\n你\n```\nx\n\n```\n你\n```\ny\n\n\n你')
})
