/*
 * Checks which references count as missing local files: embeds, images and links with relative
 * paths do, while server paths, web addresses, data URLs, links to notes and code don't.
 */
import { expect, it } from 'vitest'
import { listMissingFiles } from './missingFiles'

it.each<[string, string[]]>([
  ['![Sea](assets/sea%20side.png) and [the plan](./assets/plan.docx)', ['sea side.png', 'plan.docx']],
  ['![[sea.png]] <img src="assets/map.svg">', ['sea.png', 'map.svg']],
  ['![here](/api/attachments/1) ![there](https://example.com/a.png) ![](data:image/png;base64,AAAA)', []],
  ['[a site](example.com/a.html), [another note](notes/other.md), [[A note]], `![code](a.png)`', []],
])('lists the missing files of %j', (text, files) => {
  expect(listMissingFiles(text, 'note.md')).toEqual(files)
})
