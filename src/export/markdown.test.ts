/*
 * Checks the export of notes to Markdown: conversion from HTML, extraction and embedding of
 * pictures, addresses of attachments, names in the archive and the splitting of long texts. Most
 * expectations compare complete strings, so even a changed space or escape makes a test fail.
 */
import { expect, it, vi } from 'vitest'
import { createImageStats } from './archiveMetadata'
import { createArchiveFolder, createArchiveFolders, getAssetUrl, sanitizeFileName } from './archiveNames'
import { inlineRemoteImages } from './assets'
import { findAttachments, rewriteAttachments } from './attachmentUrls'
import { splitText } from './longTexts'
import { htmlToExportMarkdown, noteToExportMarkdown, richTextContentToHtml } from './noteText'

// Pairs of HTML and the expected Markdown. Characters are escaped only where Markdown would read
// them as syntax: "2 * 3" stays, but "2*3*4" gets a backslash. What Markdown can't express, such
// as centered text or a rotated image, stays HTML.
it.each([
  ['<p>1. a * b_c [x] `d` &lt;b and 3 &lt; 4</p>', '1\\. a * b_c [x] \\`d\\` \\<b and 3 < 4'],
  ['<p>2*3*4 cm, 2 * 3, __init__.py, a_b_c, *one</p>', '2\\*3*4 cm, 2 * 3, \\_\\_init__.py, a_b_c, *one'],
  [
    '<p>$5 or $7, $x or y$</p><p>x == y, ~~a~~ [b](c) &amp;copy;</p>',
    '$5 or $7, \\$x or y$\n\nx == y, \\~~a~~ \\[b](c) \\&copy;',
  ],
  ['<p>a[^1]</p><p>[^1]: b</p><p><a href="/c">[^1] `</a></p>', 'a\\[^1]\n\n\\[^1]: b\n\n[\\[^1\\] \\`](/c)'],
  ['<p data-block-id="blk_123456" style="text-align:center">- x</p>', '<p style="text-align:center">- x</p>'],
  [
    '<p style="text-align:center">` <a href="/c">x</a> `</p>',
    '<p style="text-align:center">&#96; <a href="/c">x</a> &#96;</p>',
  ],
  ['<p>one<br>two</p>', 'one  \ntwo'],
  [
    '<p>C:\\<a href="note:0a1b2c3d-1111-4222-8333-444455556666">jam</a></p>',
    'C:\\\\[[note:0a1b2c3d-1111-4222-8333-444455556666|jam]]',
  ],
  ['<table><tr><th>C:\\<br>D:\\</th></tr></table>', '| C:\\\\<br>D:\\\\ |\n| --- |'],
  ['<ul data-type="taskList"><li data-type="taskItem" data-checked="true"><p>done</p></li></ul>', '- [x] done'],
  ['<p><mark>word</mark></p>', '==word=='],
  ['<img src="/a.png" width="120" alt="a">', '<img src="/a.png" alt="a" width="120" />'],
  [
    '<img src="/a.png" width="120" data-image-rotation="90" style="transform:rotate(90deg);">',
    '<img src="/a.png" width="120" data-image-rotation="90">',
  ],
  [
    '<img src="/a.png" width="120" data-image-flip-x="true" style="transform:scaleX(-1);">',
    '<img src="/a.png" width="120" data-image-flip-x="true" style="transform:scaleX(-1);">',
  ],
  ['<p><span data-math-inline="true" data-latex="x^2"></span></p>', '$x^2$'],
  ['<pre><code class="language-js">a\n\n\nb</code></pre>', '```js\na\n\n\nb\n```'],
])('converts %s to Markdown', (html, markdown) => {
  expect(htmlToExportMarkdown(html)).toBe(markdown)
})

it('keeps the alignment of columns', () => {
  // An empty side yields no style attribute, since the && expression is then an empty string.
  const cell = (tag: string, side: string, text: string) =>
    `<${tag}><p${side && ` style="text-align:${side}"`}>${text}</p></${tag}>`
  const row = (tag: string, ...cells: [side: string, text: string][]) =>
    `<tr>${cells.map(([side, text]) => cell(tag, side, text)).join('')}</tr>`
  // The header cells have no alignment. That of the last two columns comes from the body cells,
  // which agree in each row.
  const table = `<table>${row('th', ['', 'Item'], ['', 'Cost'], ['', 'Why'])}${row('td', ['', 'Tea'], ['right', '3'], ['center', 'a'])}${row('td', ['', 'Nuts'], ['right', '12'], ['center', ''])}</table>`
  const markdown = htmlToExportMarkdown(table)
  // The second line of a Markdown table holds the alignment of its columns.
  expect(markdown.split('\n')[1]).toBe('| --- | ---: | :---: |')
  // One column with a right-aligned and an unaligned cell. Markdown only aligns whole columns, so
  // this table must stay HTML.
  const mixed = `<table>${row('th', ['', 'a'])}${row('td', ['right', '1'])}${row('td', ['', '2'])}</table>`
  expect(htmlToExportMarkdown(mixed)).toContain('<td><p style="text-align:right">1</p></td>')
})

it('keeps the plain text of an invalid document', () => {
  // The JSON is broken, so the second argument is used: each line becomes a paragraph, and "<" is
  // escaped.
  expect(richTextContentToHtml('{"type": broken', 'a <b\nc')).toBe('<p>a &lt;b</p><p>c</p>')
})

it('extracts each pasted image once, and distinguishes images with the same beginning', () => {
  // The pictures share their first 3000 characters, so comparing only the beginning would take B
  // and C for the same image.
  const long = 'A'.repeat(3000)
  const pictures = [`${long}B`, `${long}C`, `${long}B`]
  const content = pictures.map((data) => `<img src="data:image/png;base64,${data}">`).join('')
  const { markdown, images } = noteToExportMarkdown({ content }, createArchiveFolder(''))
  // Three pictures yield two files, since the third equals the first.
  expect(images.map(({ base64 }) => base64.at(-1))).toEqual(['B', 'C'])
  const [first, second] = images.map(({ relPath }) => relPath)
  expect(second).toBe(first?.replace('.png', '_2.png'))
  // The third picture must point to the first file again.
  expect(markdown.match(/assets\/\w+\.png/g)).toEqual([first, second, first])
})

it('finds files of our own server in all syntaxes, except in code', () => {
  // Builds an id that is recognizable by its first digit.
  const id = (digit: number) => `${digit}0000000-0000-0000-0000-000000000000`
  const text = [
    `![a](/api/attachments/${id(1)}?exp=1) <video src="https://kb.test/api/attachments/${id(2)}">`,
    `\`/api/attachments/${id(3)}\` [x]: api/attachments/${id(4)} https://other.test/deep/api/attachments/${id(5)}`,
  ].join('\n')
  // Number 3 is within inline code, and number 5 lies below another path on another host, so both
  // are left out.
  expect(findAttachments(text).map(({ id }) => id)).toEqual([id(1), id(2), id(4)])
  // The whole address is replaced, including the host and the query "?exp=1", while the text
  // around it stays.
  expect(rewriteAttachments(text, (mention) => mention.id.charAt(0))).toBe(
    `![a](1) <video src="2">\n\`/api/attachments/${id(3)}\` [x]: 4 https://other.test/deep/api/attachments/${id(5)}`,
  )
})

it('creates file names that are valid on all systems', () => {
  // The slash, the colon and the control character each become an underscore, the spaces around
  // the line break shrink to one, and the ends are trimmed.
  expect(sanitizeFileName(' a/b:c\u0007 \n d ', 'none')).toBe('a_b_c_ d')
  expect(sanitizeFileName('  ', 'none')).toBe('none')
  const folder = createArchiveFolder('')
  // Names are compared without regard to case, as some file systems do, so "a" collides with "A".
  // CON is reserved on Windows, and ".." would mean the parent folder.
  expect(['A', 'a', 'b', 'A', 'CON', '..', 'assets'].map((title) => folder.addNote(title))).toEqual([
    'A.md',
    'a_2.md',
    'b.md',
    'A_4.md',
    '_CON.md',
    '_...md',
    'assets.md',
  ])
  // Percent sign, space, hash and parentheses would break a link in Markdown or change its target.
  // The letter ü may stay.
  expect(getAssetUrl('assets/100% #1 (ü).pdf')).toBe('./assets/100%25%20%231%20%28ü%29.pdf')
  const folders = createArchiveFolders()
  // The same object, not just an equal one, so notes from both spellings share one set of names.
  expect(folders.open('Work')).toBe(folders.open('work'))
  expect(folders.open('..').name).toBe('__')
})

it('embeds images in Markdown, except in code', async () => {
  // Each request returns the single byte "x" as a PNG, whose Base64 form is "eA==".
  vi.stubGlobal('fetch', async () => new Response('x', { headers: { 'content-type': 'image/png' } }))
  const file = '/api/attachments/0a1b2c3d-1111-4222-8333-444455556666'
  // The same address as an image, in an img tag, as a link, in code and in the definition that
  // ![b][b] refers to.
  const text = `![a](${file}) ![b][b] <img src=${file}> [link](${file}) \`![](${file})\`\n\n[b]: <${file}> "B"`
  const inside = await inlineRemoteImages(
    text,
    createImageStats(),
    { noteId: 'n', noteTitle: 'N' },
    { isMarkdown: true },
  )
  const data = 'data:image/png;base64,eA=='
  // The definition is replaced because an image uses it. The plain link and the code keep the
  // address.
  expect(inside).toBe(`![a](${data}) ![b][b] <img src=${data}> [link](${file}) \`![](${file})\`\n\n[b]: <${data}> "B"`)
})

it('splits long texts outside of code', () => {
  // About 600,000 characters, more than the piece size of 2 ** 19 = 524,288, so this code block
  // alone is longer than a usual piece.
  const fence = `\n\`\`\`\n${'x\n'.repeat(300_000)}\`\`\`\n`
  // The first part has 520,000 characters, so the first cut would fall just inside the code block
  // and must move to its end. The last part has no line breaks and can only be cut at spaces.
  const text = `${'a b\n'.repeat(130_000)}${fence}${'word '.repeat(300_000)}`
  const pieces = [...splitText(text)]
  // Compares to a boolean, so that a failure doesn't print millions of characters.
  expect(pieces.join('') === text).toBe(true)
  expect(pieces.length).toBeGreaterThan(3)
  // An even number of fences in each piece shows that no code block was cut in two.
  expect(pieces.every((piece) => (piece.split('```').length - 1) % 2 === 0)).toBe(true)
})
