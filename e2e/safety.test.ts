/*
 * Checks that scripts hidden in notes, pictures and attached files don't run in the reader's page.
 * The injected statements each leave a named entry in local storage, and marksIn lists these
 * entries, so an empty list means that none ran and a name tells which one did. Tests that open
 * the page with bypassCSP switch off the browser's policy, so the rendering alone has to stop the
 * scripts, while the last test relies on the policy. Content must be visible before the marks are
 * read, because a note that was not rendered leaves no marks either.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import { createWorld, type World } from './world'

/** Script injections. Each one tries to write to the reader's local storage. */
const mark = (name: string) => `localStorage.setItem('hacked-${name}','1')`
/**
 * The address x leads to no picture, so the browser calls onerror without any click. The statement
 * from mark uses single quotes and therefore fits into the double quotes of the attribute.
 */
const image = (name: string) => `<img src=x onerror="${mark(name)}">`

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

async function createNote(title: string, contentFormat: Note['contentFormat'], content: string): Promise<Note> {
  // The plain text carries an injection of its own, named excerpt, so places that show contentText
  // instead of content are covered too.
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, contentFormat, content, contentText: image('excerpt') }
  return world.request<Note>('/notes', { method: 'POST', body })
}

const marksIn = (page: Page) =>
  page.evaluate(async () => {
    // The error handlers of earlier images would have run by then.
    await new Promise((resolve) => Object.assign(new Image(), { onerror: resolve, src: 'x' }))
    // The application keeps entries of its own in local storage, so the prefix picks out the
    // injected ones.
    return Object.keys(localStorage).filter((name) => name.startsWith('hacked-'))
  })

/**
 * Some of these run on loading or opening, others need the clicks sent by the test. The tab
 * written as a character reference splits the word javascript, and browsers ignore tabs in
 * addresses. Scripts in frames go through parent, so that their marks land in the storage of the
 * page. The last line shows that everything before it has been processed.
 */
const hostileMarkdown = `${image('markdown')}

[link](javascript:${mark('link')}) <a href="jav&#x09;ascript:${mark('tag')}">tag</a> $\\href{javascript:${mark('math')}}{x}$

<svg onload="${mark('svg')}"></svg>
<iframe srcdoc="<script>parent.${mark('frame')}</script>"></iframe>
<iframe src="javascript:parent.${mark('address')}"></iframe>
<details open ontoggle="${mark('details')}">more</details>

\`\`\`mermaid
graph TD
A["<img src=x onerror=${mark('diagram')}>"] --> B
click B href "javascript:${mark('node')}"
\`\`\`

The last line`

/**
 * The picture address contains a double quote. Put into HTML without escaping, it would end the
 * src attribute after x and add an onerror attribute. The language and the code are markup that
 * has to be shown as text.
 */
const hostileRichText = JSON.stringify({
  type: 'doc',
  content: [
    {
      type: 'paragraph',
      content: [
        { type: 'text', text: 'link', marks: [{ type: 'link', attrs: { href: `javascript:${mark('rich')}` } }] },
      ],
    },
    { type: 'paragraph', content: [{ type: 'image', attrs: { src: `x" onerror="${mark('image')}` } }] },
    { type: 'video', attrs: { src: `javascript:parent.${mark('video')}`, kind: 'iframe' } },
    { type: 'codeBlock', attrs: { language: image('language') }, content: [{ type: 'text', text: image('code') }] },
    { type: 'paragraph', content: [{ type: 'text', text: 'The last line' }] },
  ],
})

it('runs no scripts from a note, even without a content security policy', async () => {
  await createNote(`Markdown ${image('title')}`, 'markdown', hostileMarkdown)
  await createNote(`Rich ${image('title')}`, 'tiptap-json', hostileRichText)
  await createNote(
    `Html ${image('title')}`,
    'html',
    `<p>${image('html')}<a href="javascript:${mark('a')}">a</a></p><p>The last line of the clip</p>`,
  )
  // The notes are created before the page opens, and their titles contain injections too, so lists
  // and headings are tested along with the content.
  const page = await world.open({ bypassCSP: true })
  for (const name of ['Rich', 'Html', 'Markdown']) {
    // The tag has to appear as readable text in the title. A title inserted as HTML would not be
    // found here.
    await page.getByText(`${name} <img`).first().click()
    // A Markdown note opens as source text, so the rendered form has to be switched on.
    if (name === 'Markdown') await page.getByTitle('Preview', { exact: true }).click()
    // Clipped pages are not rendered by the editor.
    const text = page.locator({ Markdown: '.sorna-md-preview', Rich: '.ProseMirror', Html: 'article' }[name] as string)
    await text.getByText(name === 'Html' ? 'The last line of the clip' : 'The last line').waitFor()
    // The diagram may be drawn later than the text around it. Either a drawing or an error ends
    // the wait, since both mean that the diagram code was processed.
    if (name === 'Markdown') await text.locator('.mermaid-view-svg svg, .mermaid-view-error').first().waitFor()
    // The events are sent directly to the links, without the visibility checks of a normal click,
    // so covered or hidden links are tried as well.
    for (const link of await text.locator('a').all()) await link.dispatchEvent('click')
  }
  // Local storage outlasts the change from note to note, so one look at the end covers the three
  // of them.
  expect(await marksIn(page)).toEqual([])
})

it('shows an SVG picture by itself without running its scripts', async () => {
  const note = await createNote('Drawing', 'tiptap-json', '')
  // The file is sent as a form with a plain fetch, which needs a token of its own.
  const { token } = await world.request<{ token: string }>('/auth/login', {
    method: 'POST',
    body: { username: 'admin', password: 'journey-password' },
  })
  const form = new FormData()
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"><script>${mark('drawing')}</script></svg>`
  form.append('noteId', note.id)
  form.append('file', new File([svg], 'drawing.svg', { type: 'image/svg+xml' }))
  // No content type is given, because fetch derives it from the form together with the boundary
  // between the parts.
  const headers = { Authorization: `Bearer ${token}` }
  const file = (await (
    await fetch(`${world.url}/api/attachments`, { method: 'POST', headers, body: form })
  ).json()) as Attachment
  const content = {
    type: 'doc',
    content: [{ type: 'paragraph', content: [{ type: 'image', attrs: { src: file.url } }] }],
  }
  // The upload refers to the id of the note, and the note refers to the address of the file. The
  // note is therefore created empty and filled in afterwards.
  await world.request(`/notes/${note.id}`, { method: 'PUT', body: { content: JSON.stringify(content), version: 1 } })

  const page = await world.open({ bypassCSP: true })
  // With a custom server URL, the client loads images itself.
  await page.evaluate((url) => localStorage.setItem('sorna-server-url', url), world.url)
  // The address was stored after the page had started, so a reload lets the client start with it.
  await page.reload()
  await page.getByText('Drawing').first().click()
  // The picture is shown twice, in the note and enlarged in a dialog, before the marks are read.
  await page.locator('img[data-sorna-image-visual]').dblclick()
  await page.getByRole('dialog').locator('img').waitFor()
  expect(await marksIn(page)).toEqual([])
})

it('opens links in attached files without access to the opening window', async () => {
  const page = await world.open()
  await page.getByRole('button', { name: 'Files', exact: true }).first().click()
  await page.getByRole('button', { name: 'Upload files' }).click()
  // The wait starts before the click, because an event that fires earlier would be missed.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Select Files' }).click()
  // The named target and the opener relation both ask the browser to give the new window a
  // reference to this one, the opposite of what the test expects.
  const trap = `<a href="${world.url}/trap" target="main" rel="opener">Your prize</a>`
  await (await chooser).setFiles({ name: 'trap.md', mimeType: 'text/markdown', buffer: Buffer.from(trap) })
  await page.getByRole('button', { name: 'Upload (1)' }).click()
  await page.getByRole('button', { name: /^My uploads/ }).click()
  await page.getByRole('button', { name: 'trap.md' }).click()
  const opened = page.context().waitForEvent('page')
  await page.getByRole('link', { name: 'Your prize' }).click()
  expect(await (await opened).evaluate(() => window.opener)).toBeNull()
})

it('only allows scripts of the application', async () => {
  const page = await world.open()
  // Script elements inserted this way don't run in any case, but an error handler in an attribute
  // would, so the picture is a real test of the policy.
  await page.evaluate((html) => document.body.insertAdjacentHTML('beforeend', html), image('policy'))
  // The wait in marksIn still ends under the policy, because its handler is a function set by
  // script and not code in an attribute.
  expect(await marksIn(page)).toEqual([])
})
