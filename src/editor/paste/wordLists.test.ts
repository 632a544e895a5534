import { expect, it } from 'vitest'
import { normalizePastedHtmlForBlocks } from './normalizeHtml'

const item = (level: number, marker: string, text: string) =>
  `<p class=MsoListParagraph style='text-indent:-18pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span
  style='mso-list:Ignore'>${marker}<span>&nbsp; </span></span><![endif]>${text}</p>\n`

it('lists from Word are lists, each with its levels', () => {
  const { html } = normalizePastedHtmlForBlocks(
    `<p class=MsoNormal>Before</p>${item(1, '·', 'a')}${item(2, 'o', 'b')}${item(1, '·', 'c')}${item(1, '1.', 'd')}
    <p class=MsoNormal>Between</p>${item(2, '(a)', 'e')}`,
  )
  const lists = html.replace(/<!--.*?-->|\s*\n\s*| class="\w+"/g, '')
  expect(lists).toBe(
    '<p>Before</p><ul><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p></li></ul><ol><li><p>d</p></li></ol>' +
      '<p>Between</p><ol><li><p>e</p></li></ol>',
  )
})
