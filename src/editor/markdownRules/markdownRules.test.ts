/*
 * Types or pastes text into an empty paragraph and compares the result, so that the input rules,
 * the link plugin and Tiptap's own rules are tested together. Many cases guard against conversions
 * that nobody wants, such as prices or multiplication.
 */
import { expect, it } from 'vitest'
import { doc, openEditor, p, type } from '../testEditor'

/**
 * Opening tags are shortened, so that the expected HTML needn't repeat attributes. Closing tags
 * don't match, as the pattern needs a word character behind `<`.
 */
const written = (text: string) => {
  const { editor } = openEditor(doc(p()))
  editor.commands.focus('end')
  type(editor, text)
  return editor
    .getHTML()
    .replace(/<(\w+)[^>]*?(?: href="([^"]*)")?[^>]*>/g, (_, tag, href) => `<${tag}${href ? ` ${href}` : ''}>`)
}

// In `2**3**4` neither the text before the asterisks nor the text between them is Chinese, so it
// stays. `iPhone**很贵**` becomes bold because a Chinese character follows the opening asterisks.
it.each([
  ['2 * 3 * 4', '<p>2 * 3 * 4</p>'],
  ['a == b == c', '<p>a == b == c</p>'],
  ['x ** y ** z', '<p>x ** y ** z</p>'],
  ['a ~~ b ~~ c', '<p>a ~~ b ~~ c</p>'],
  ['use ` or ` here', '<p>use ` or ` here</p>'],
  ['US$ 5 or $ 6 for it', '<p>US$ 5 or $ 6 for it</p>'],
  ['pay $ 5 or $ 6 for it', '<p>pay $ 5 or $ 6 for it</p>'],
  ['$5 or US$ 6 for it', '<p>$5 or US$ 6 for it</p>'],
  ['a $x + 1$ b', '<p>a <span></span> b</p>'],
  ['a *b c* d', '<p>a <em>b c</em> d</p>'],
  ['改版完成，**已上线**，这是**重点**', '<p>改版完成，<strong>已上线</strong>，这是<strong>重点</strong></p>'],
  ['长*宽*高，平方** 和 **立方', '<p>长*宽*高，平方** 和 **立方</p>'],
  ['iPhone**很贵**，“**真的**”', '<p>iPhone<strong>很贵</strong>，“<strong>真的</strong>”</p>'],
  ['中奖：张**、李**、王**（男），周**', '<p>中奖：张**、李**、王**（男），周**</p>'],
  ['2**3**4，用`**粗体**`', '<p>2**3**4，用<code>**粗体**</code></p>'],
  ['a ==b== **c** ~~d~~ `e f`', '<p>a <mark>b</mark> <strong>c</strong> <s>d</s> <code>e f</code></p>'],
])('%s', (typed, expected) => {
  expect(written(typed)).toBe(expected)
})

const link = '<a>https://a.test/b</a>'
// The space or new line behind the word triggers the link; the punctuation around the address must
// stay outside of it.
it.each([
  ['See https://a.test/b. And', `<p>See ${link}. And</p>`],
  ['“https://a.test/b”, he', `<p>“${link}”, he</p>`],
  ['(see https://a.test/b).\nnext', `<p>(see ${link}).</p><p>next</p>`],
  ['去 https://a.test/b。然后 去', `<p>去 ${link}。然后 去</p>`],
  ['见 https://a.test/b（官网） 去', `<p>见 ${link}（官网） 去</p>`],
  ['https://a.test/b， 去', `<p>${link}， 去</p>`],
  ['https://a.test/b on', `<p>${link} on</p>`],
  ['`https://a.test/b.` on', '<p><code>https://a.test/b.</code> on</p>'],
])('an address is a link within a sentence: %s', (typed, expected) => {
  expect(written(typed)).toBe(expected)
})

// The fake clipboard offers plain text only, so the paste can't take its link from HTML.
it('a pasted address ends before adjacent Chinese text', () => {
  const { editor } = openEditor(doc(p()))
  const text = '去 https://a.test/b。然后'
  const clipboardData = { files: [], getData: (type: string) => (type === 'text/plain' ? text : '') }
  editor.view.pasteText(text, { clipboardData, preventDefault() {} } as unknown as ClipboardEvent)
  expect(editor.getText()).toBe(text)
  expect(editor.view.dom.querySelector('a')?.textContent).toBe('https://a.test/b')
})
