/*
 * Checks which addresses resolve to a video and to which player URL, then how stored frames are
 * written. A frame becomes an `iframe` only for a foreign web address; addresses of this page or
 * the server become links, and malformed ones plain text. Whichever form is written, parsing it
 * must restore the original attributes.
 */
import { expect, test } from 'vitest'
import { htmlToRichText, richTextToHtml } from '../richTextHtml'
import { provideServerUrl } from './isFrameableAddress'
import { resolveVideoEmbed } from './resolveVideoEmbed'
import { videoToMarkdownHtml } from './video'

// `a%26b` is decoded when the query is read and must be encoded again, or its `&` would start a
// new parameter. Addresses that are already players keep their query, such as `start=3`.
test.each([
  [' https://youtu.be/abc?t=5 ', 'https://www.youtube-nocookie.com/embed/abc'],
  ['https://www.youtube.com/watch?v=a%26b&t=1', 'https://www.youtube-nocookie.com/embed/a%26b'],
  ['https://www.youtube.com/embed/abc?start=3', 'https://www.youtube.com/embed/abc?start=3'],
  [
    'https://www.bilibili.com/video/BV1xx?p=2',
    'https://player.bilibili.com/player.html?bvid=BV1xx&page=2&autoplay=0&high_quality=1',
  ],
  [
    'https://m.bilibili.com/video/av170001',
    'https://player.bilibili.com/player.html?aid=170001&autoplay=0&high_quality=1',
  ],
  ['https://v.qq.com/x/cover/abc/def123.html', 'https://v.qq.com/txp/iframe/player.html?vid=def123'],
  ['https://vimeo.com/channels/x/123', 'https://player.vimeo.com/video/123'],
  ['https://a.b/film.MP4?x=1', 'https://a.b/film.MP4?x=1'],
  ['/api/attachments/1/film.webm', '/api/attachments/1/film.webm'],
])('%s plays %s', (address, embedUrl) => expect(resolveVideoEmbed(address)?.embedUrl).toBe(embedUrl))

// `notyoutube.com` ends with a platform's name but lacks the dot before it. In the next row, the
// name is only the front of another domain. The film with `#t=1` fails because only a query may
// follow the extension.
test.each([
  '',
  '/api/attachments/1',
  'https://a.b/film.mp4#t=1',
  'https://www.youtube.com/@channel',
  'https://www.bilibili.com/read/1',
  'https://notyoutube.com/watch?v=x',
  'https://youtube.com.evil.example/watch?v=x',
  'https://vimeo.com/about',
  'javascript:x.mp4',
])('%s is no video', (address) => expect(resolveVideoEmbed(address)).toBeNull())

test.each([
  ['javascript:alert(1)', 'SPAN'],
  ['https:/api/attachments/1', 'SPAN'],
  [`${location.origin}/api/attachments/1`, 'A'],
  ['http://server.example:3001/api/attachments/1', 'A'],
  ['https://player.example/x', 'IFRAME'],
])('a stored frame for %s is written as %s and keeps its address', (src, tag) => {
  // The comparison of hosts includes the port. The URL is module state and stays set after the
  // test.
  provideServerUrl(() => 'http://server.example:3001')
  const video = { type: 'video', attrs: { src, kind: 'iframe', platform: 'x', originalUrl: 'o' } }
  const html = richTextToHtml({ type: 'doc', content: [video] })
  for (const written of [html, videoToMarkdownHtml(video.attrs)]) {
    const page = document.createElement('div')
    page.innerHTML = written
    expect(page.querySelector('.video-embed')?.firstElementChild?.nodeName).toBe(tag)
    // The Markdown form can continue with a blank line and a bracket; only the HTML before that is
    // parsed.
    expect(htmlToRichText(written.split('\n\n[')[0] as string).content?.[0]?.attrs).toMatchObject(video.attrs)
  }
})
