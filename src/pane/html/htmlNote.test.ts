/*
 * Checks how saved web pages are told apart, cleaned and outlined. The tests run whole HTML
 * strings through the functions and compare the resulting markup, using the DOM of the test
 * environment for parsing.
 */
import { expect, it } from 'vitest'
import {
  isFullHtmlDocument,
  prepareHtmlFrameDocument,
  rewriteHtmlImageSources,
  sanitizeHtmlNoteFragment,
} from './htmlNote'
import { buildHtmlOutline } from './htmlOutline'

const parse = (html: string) => new DOMParser().parseFromString(html, 'text/html')

// Leading space and comments are skipped, but the tag must then come first. An `<html>` further on
// doesn't make a page.
it.each([
  ['\n <!-- saved --> <!DOCTYPE html><p>', true],
  ['<html lang="en">', true],
  ['<div><html>', false],
  ['text <html>', false],
])('distinguishes full pages from clips: %j', (content, expected) => {
  expect(isFullHtmlDocument(content)).toBe(expected)
})

it('removes links from a page that would run scripts in a new window', () => {
  // The unwanted URLs are also hidden behind a line break, a leading space, an SVG animation, a
  // template and a nested `srcdoc`.
  const page = parse(
    prepareHtmlFrameDocument(`<!doctype html><head><base href="https://site.example/blog/" target="_top">
      <meta http-equiv="refresh" content="0;url=https://elsewhere.example"><script>run()</script></head>
      <body onload="run()"><a id="dead" href="java&#10;script:run()" target="_blank">x</a>
      <a id="post" href="post/1">x</a><a id="place" href="#end" target="_blank">x</a>
      <svg><a id="svg" xlink:href=" javascript:run()"><animate attributeName="href" to="javascript:run()"/></a></svg>
      <div><template shadowrootmode="open"><a href="javascript:run()">x</a></template></div>
      <iframe id="inner" srcdoc="<a href='javascript:run()'>x</a>"></iframe>
      <iframe id="own" src="${location.origin}/api/attachments/1"></iframe>
      <iframe id="foreign" src="https://video.example/1"></iframe></body>`),
  )
  // The serialized page includes template content and `srcdoc` values, so one check covers the
  // nested parts too. The pattern 'script' matches both elements and `javascript:` URLs.
  expect(page.documentElement.outerHTML).not.toMatch(/script|run\(\)|refresh|_top/)
  const link = (id: string) => page.getElementById(id)
  // The relative `post/1` is resolved against the page's `base`.
  expect(link('post')?.getAttribute('href')).toBe('https://site.example/blog/post/1')
  expect(link('post')?.getAttribute('rel')).toBe('noopener noreferrer')
  // Without `about:srcdoc`, the `base` would turn `#end` into an address on the other site.
  expect(link('place')?.outerHTML).toBe('<a id="place" href="about:srcdoc#end">x</a>')
  expect(link('own')?.hasAttribute('src')).toBe(false)
  expect(link('foreign')?.getAttribute('src')).toBe('https://video.example/1')
})

it('keeps the styles of a clip and removes unsafe content', () => {
  // Inline styles and data attributes stay, the click handler goes.
  const clip = '<style>p{color:red}</style><p data-x="1" style="margin:0" onclick="run()">a<img src="/a.png"></p>'
  const clean = sanitizeHtmlNoteFragment(
    `${clip}<form>b</form><iframe src="https://x.example"></iframe><script>c</script>`,
  )
  // The form's tag is dropped but its text 'b' stays, while the script goes together with its
  // text.
  expect(rewriteHtmlImageSources(clean, (source) => `https://server.example${source}`, false)).toBe(
    '<style>p{color:red}</style><p data-x="1" style="margin:0">a<img src="https://server.example/a.png"></p>b',
  )
})

it('lists the headings of a page with unique ids', () => {
  // The empty heading is skipped and gets no position. Accents and case are ignored, so both 'Été
  // 20' and 'été 20' give `ete-20`, and the second gets `-2`. A text without usable characters
  // gives `heading`.
  const { body } = parse('<h1>Été  20</h1><h2> </h2><h2 id="own">été 20</h2><h3>***</h3><h2>中文 标题</h2>')
  expect(buildHtmlOutline(body).map(({ level, text, id, pos }) => `${pos} ${level} ${text} #${id}`)).toEqual([
    '0 1 Été 20 #ete-20',
    '1 2 été 20 #ete-20-2',
    '2 3 *** #heading',
    '3 2 中文 标题 #中文-标题',
  ])
  // The element keeps its own id `own`, although the outline lists `ete-20-2` for it.
  expect([...body.querySelectorAll('[id]')].map(({ id }) => id)).toEqual(['ete-20', 'own', 'heading', '中文-标题'])
})
