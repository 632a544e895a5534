import { expect, it } from 'vitest'
import { seenIn } from './randomTexts'
import { runConversion } from './runConversion'

/** What pages say in their own way, and how a note says it, whichever format it has. */
it.each([
  ['10<sup>8</sup> <audio src="https://a.org/our%20song.mp3"></audio><!-- c -->', ['10⁸ {link}♪ our song.mp3']],
  ['<video><source src="https://a.org/b.mp4"></video>', ['video https://a.org/b.mp4']],
  ['<p>a</p><iframe src="https://vimeo.com/12"></iframe>', ['a', 'video https://player.vimeo.com/video/12']],
  [
    '<ul><li><p><input type="checkbox" checked> a</p></li><li><input type="checkbox">b</li><li>c</li></ul>',
    ['☑ a', '☐ b', '• c'],
  ],
  ['<ol><li>a</li><li value="5">b</li></ol>', ['1. a', '5. b']],
  ['<header>one</header><nav>two</nav><q>three</q>', ['one', 'two', '“three”']],
  ['<table><caption>Sizes</caption><tr><th>a</th></tr><tr><td>1</td></tr></table>', ['Sizes', 'th a', 'td 1']],
  [
    'is <span class="katex"><math><mi>x</mi><annotation encoding="application/x-tex">x^2</annotation></math><i>x2</i></span>',
    ['is ƒ(x^2)'],
  ],
])('%s loses nothing', (html, expected) => {
  const rich = runConversion({ text: html, from: 'html', to: 'tiptap-json' }).content
  const markdown = runConversion({ text: html, from: 'html', to: 'markdown' }).content
  const back = runConversion({ text: markdown, from: 'markdown', to: 'tiptap-json' }).content
  for (const content of [rich, back]) expect(seenIn(JSON.parse(content)).map(shortened)).toEqual(expected)
})

const shortened = (line: string) =>
  line
    .replace(/paragraph: /g, '')
    .replace(/taskList: taskItem (\w+): /, (_, isDone) => (isDone === 'true' ? '☑ ' : '☐ '))
    .replace('bulletList: listItem: ', '• ')
    .replace(/orderedList (\d+): listItem: /, '$1. ')
    .replace(/table: tableRow: table(Header|Cell): /, (_, kind) => (kind === 'Header' ? 'th ' : 'td '))
    .replace(/\{link [^{}]*\}/, '{link}')
