/*
 * Imports articles through a running test server and checks the stored note, its pictures and the
 * messages for pages without an article. The network is replaced: pages come from `pages` by the
 * part of the address after `/s/`, and a picture's bytes are its own address. `bring` starts a job
 * and polls until it is over. The last two tests pass markup straight to `readArticlePage`.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { UrlImportAnswer } from '@/api/routes/transfer'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { readArticlePage } from './articlePage'

const host = 'https://mp.weixin.qq.com'
const pages: Record<string, string> = {
  boats: `<meta property="og:title" content="Paper boats"><div id="js_article">
 <h1 id="activity-name"> Paper boats </h1><a id="js_name"> Pond News </a>
 <div id="js_content" style="visibility: hidden; opacity: 0;">
  <section><p onclick="x()"><span>Fold twice.</span></p><script>x()</script>
  <a href="javascript:x()">Run</a>
  <img data-src="https://mmbiz.qpic.cn/abc/640?wx_fmt=png&amp;from=appmsg" src="data:," onerror="x()">
  <img data-src="https://mmbiz.qpic.cn/gone/640"></section>
  <pre><code>if (a &lt; b)<br></code><code>  go()<br></code></pre>
  <mp-common-mpaudio name="Waves"></mp-common-mpaudio>
 </div></div><script>var ct = "1735700000";</script>`,
  deleted: '<div class="weui-msg"><h2 class="weui-msg__title">该内容已被发布者删除</h2></div>',
}

// Vitest hoists this above the imports, so `pages` isn't initialized when the mock is registered.
// That works because it is read only once `fetchExternal` is called.
vi.mock('../network/fetchExternal', () => ({
  fetchExternal: async (url: string) => ({
    url,
    type: 'text/html',
    bytes: Buffer.from(pages[url.split('/s/')[1] ?? ''] ?? ''),
  }),
}))
vi.mock('../network/webPictures', () => ({
  fetchPicture: async (address: string) => {
    // Makes one of the two pictures in `boats` fail, so that a single import covers both outcomes.
    if (address.includes('gone')) throw new Error('gone')
    return { bytes: Buffer.from(address), mimeType: 'image/png', filename: 'a.png' }
  },
}))

let server: TestServer
let admin: TestClient

beforeAll(async () => {
  server = await startTestServer()
  admin = await server.signIn()
})
afterAll(() => server.close())

async function bring(url: string): Promise<{ result?: UrlImportAnswer; failed?: { error: string } }> {
  const { body, status } = await admin.ask<{ job: { id: string } }>('/url-import', { method: 'POST', body: { url } })
  expect(status).toBe(200)
  // Repeats the callback until it stops throwing. While the job is still running, the answer has a
  // `job` and the expectation below throws, which means another try.
  return vi.waitFor(
    async () => {
      const { body: look } = await admin.ask<{ job?: object }>(`/jobs/${body.job.id}`)
      expect(look.job).toBeUndefined()
      return look as object
    },
    { timeout: 15_000 },
  )
}

test('imports an article with its pictures, and without its scripts', async () => {
  const { result } = await bring(`${host}/s/boats`)
  expect(result).toMatchObject({ title: 'Paper boats', images: { downloaded: 1, failed: 1 } })
  const { body: note } = await admin.ask<Note>(`/notes/${result?.noteId}`)
  // The date comes from `var ct` in the page: 1735700000 is 10,400 seconds after midnight UTC on 1
  // January 2025, thus 02:53:20.
  expect(note).toMatchObject({ title: 'Paper boats', createdAt: '2025-01-01 02:53:20', contentFormat: 'tiptap-json' })
  expect(note.content).not.toMatch(/x\(\)|javascript:/)
  expect(note.contentText).toMatch(/Pond News[\s\S]*Fold twice\.[\s\S]*Waves/)
  // The content is JSON in a string, so the expected code is escaped the same way and loses its
  // outer quotes. Each `code` element ends in a `br`, yet only one line break may stand between
  // them.
  expect(note.content).toContain(JSON.stringify('if (a < b)\n  go()').slice(1, -1))
  const [, own = ''] = /"src":"(\/api\/attachments\/[^"]+)"/.exec(note.content) ?? []
  // The attachment's bytes are the address that was asked for, which proves that `&amp;` had
  // become `&` before the download.
  expect(await (await admin.fetch(own)).text()).toBe('https://mmbiz.qpic.cn/abc/640?wx_fmt=png&from=appmsg')
  // A picture that couldn't be fetched keeps its original address in the note.
  expect(note.content).toContain('https://mmbiz.qpic.cn/gone/640')
  const { body: notebooks } = await admin.ask<Notebook[]>('/notebooks')
  expect(notebooks.find(({ id }) => id === note.notebookId)?.name).toBe('Imported Articles')
})

test('reports the reason if a page has no article', async () => {
  expect((await bring(`${host}/s/deleted`)).failed?.error).toBe('该内容已被发布者删除')
  // Refused at once, without a job: plain http, a path without an article, and a host that merely
  // begins with the right name.
  for (const url of [`http://mp.weixin.qq.com/s/boats`, `${host}/s`, `${host}.example.com/s/boats`]) {
    expect((await admin.ask('/url-import', { method: 'POST', body: { url } })).status).toBe(400)
  }
})

test('reads pages with a malformed script', () => {
  // Brackets that are missing or don't match must neither throw nor loop, and the page's own
  // message must still come out.
  for (const value of ['[1 }', '[1', '{ b: }', '[1, { b: 2 ]']) {
    const page = `<div class="weui-msg__title">Gone</div><script>window.cgiDataNew = { a: ${value} }</script>`
    expect(readArticlePage(page), value).toEqual({ refusal: 'Gone' })
  }
})

test('reads the text of other kinds of article from their script, without running it', () => {
  // The type is not 0, so each line of the text becomes a paragraph. The address inside
  // `watermark_info` must not be taken for the picture's own, and the empty title makes `og:title`
  // step in, cut at its first line.
  const data = `window.cgiDataNew = { item_show_type: '8' * 1, title: '', nick_name: JsDecode('Pond \\x26 News'),
    is_pay_subscribe: '' * 1, list: [1, { a: fn('}', 2) }], // a remark
    content_noencode: JsDecode('One\\x0aTwo \\x3ca href=\\x22https://x.test\\x22\\x3elink\\x3c/a\\x3e'),
    picture_page_info_list: [{ watermark_info: { cdn_url: JsDecode('https://p.test/no') },
      cdn_url: JsDecode('https://p.test/1?a=1\\x26amp;amp;b=2') }] };`
  const page = `<meta property="og:title" content="One\\x0aTwo"><div id="js_article"></div><script>${data}</script>`
  expect(readArticlePage(page)).toEqual({
    title: 'One',
    html: '<p>One</p><p>Two <a href="https://x.test">link</a></p><img src="https://p.test/1?a=1&amp;b=2" alt="">',
    account: 'Pond & News',
    author: '',
    isPreview: false,
  })
})
