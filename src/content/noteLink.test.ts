/*
 * Checks the notation of note links: parsing and writing targets, finding links in Markdown,
 * turning them into HTML and reading a link that is still being typed. Positions matter
 * throughout, since callers cut the text at `from` and `to`.
 */
import { expect, test } from 'vitest'
import {
  findNoteLinkMarkup,
  findNoteLinkQuery,
  formatNoteLink,
  noteLinkHtml,
  parseNoteLink,
  splitNoteLinkQuery,
} from './noteLink'

const id = '0a1b2c3d-1111-4222-8333-444455556666'

test('parses link targets case-insensitively, and rejects additional text', () => {
  expect(parseNoteLink(`NOTE:${id.toUpperCase()}#BLK:blk_Ab-1`)).toEqual({ noteId: id, blockId: 'blk_Ab-1' })
  expect(parseNoteLink(`note:${id}`)).toEqual({ noteId: id, blockId: null })
  // The 36 dashes have the length of an id but not its groups of hex digits.
  for (const bad of [`note:${id}#x`, ` note:${id}`, `note:${id}\n`, `note:${'-'.repeat(36)}`, '']) {
    expect(parseNoteLink(bad)).toBeNull()
  }
})

test.each(['Plan', 'a]b', 'a|b', 'back\\slash', 'ends in \\', 'a\\]b', '<b>"x"</b>', 'two\nlines'])(
  'parses the alias %j unchanged',
  (alias) => {
    const text = `see ${formatNoteLink(id, 'blk_1', alias)} there`
    // The link starts after the 4 characters of `see ` and ends before the 6 of ` there`.
    expect(findNoteLinkMarkup(text)).toMatchObject([{ alias, blockId: 'blk_1', from: 4, to: text.length - 6 }])
    // Bars within the alias are escaped here as well, and must lose their backslash again.
    expect(findNoteLinkMarkup(text.replaceAll('|', '\\|')), 'in a table').toMatchObject([{ alias }])
  },
)

test('converts links and embeds to HTML, except in code', () => {
  const link = `<a href="note:${id}" data-sorna-title-mode="auto" rel="noopener noreferrer nofollow sorna-title-auto">关联笔记</a>`
  const wiki = `[[note:${id}]]`
  // One backslash makes the `!` punctuation, so a plain link follows; two are an escaped
  // backslash, and the `!` starts an embed. A lone backtick must not pair with one in another
  // paragraph, list item or table row.
  const cases: [string, string][] = [
    [`a ${wiki} b`, `a ${link} b`],
    [
      `[[note:${id}|a & b]]`,
      `<a href="note:${id}" data-sorna-title-mode="alias" rel="noopener noreferrer nofollow sorna-title-alias">a &amp; b</a>`,
    ],
    [`![[note:${id}|x]]`, `<div data-sorna-block-embed="note:${id}"></div>`],
    [`Now\\!${wiki}`, `Now\\!${link}`],
    [`a\\\\!${wiki}`, `a\\\\<div data-sorna-block-embed="note:${id}"></div>`],
    [`\`${wiki}\` ${wiki}`, `\`${wiki}\` ${link}`],
    [`\\\`${wiki}\\\``, `\\\`${link}\\\``],
    [`\`\`\`${wiki}\`\`\``, `\`\`\`${wiki}\`\`\``],
    [`- x\n  ~~~md\n  ${wiki}\n\n  ~~~\n${wiki}`, `- x\n  ~~~md\n  ${wiki}\n\n  ~~~\n${link}`],
    [`> \`\`\`\n> ${wiki}\n\n${wiki}`, `> \`\`\`\n> ${wiki}\n\n${link}`],
    [`one \` tick\n\n${wiki} and \` another`, `one \` tick\n\n${link} and \` another`],
    [`> one \` tick\n>\n> ${wiki} and \` more`, `> one \` tick\n>\n> ${link} and \` more`],
    [`- one \` tick\n- ${wiki} and \`code\``, `- one \` tick\n- ${link} and \`code\``],
    [`| one \` tick |\n| ${wiki} and \`code\` |`, `| one \` tick |\n| ${link} and \`code\` |`],
    [`two \`lines\n${wiki}\` of code`, `two \`lines\n${wiki}\` of code`],
  ]
  // Replaces from the last link to the first, so that the positions of earlier links stay valid.
  const expand = (markdown: string) =>
    findNoteLinkMarkup(markdown).reduceRight(
      (text, link) => text.slice(0, link.from) + noteLinkHtml(link) + text.slice(link.to),
      markdown,
    )
  for (const [markdown, html] of cases) expect(expand(markdown)).toBe(html)
})

test('finds the last unclosed brackets before the cursor', () => {
  // The line starts at 100 and the brackets at index 5, which gives 105. The `!` isn't part of the
  // range.
  expect(findNoteLinkQuery('see ![[abc', 110, 100)).toEqual({ query: 'abc', from: 105, to: 110 })
  expect(findNoteLinkQuery('[[a]] [[b', 9, 0)).toMatchObject({ query: 'b', from: 6 })
  expect(findNoteLinkQuery('[[a]] b', 7, 0)).toBeNull()
  expect(splitNoteLinkQuery(' plan | my | plan ')).toEqual({ searchText: 'plan', alias: 'my | plan' })
})
