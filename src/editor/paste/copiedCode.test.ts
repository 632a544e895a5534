/*
 * Pastes copied code and similar text into an editor through `handlePaste` and compares the
 * outline of the resulting document. Each row holds a name, the HTML, the plain text of the same
 * clipboard and the expected outline. Every case starts with the caret after "Try", so a first
 * paragraph merges into that line, while a code block stays separate.
 */
import { expect, it } from 'vitest'
import { doc, openEditor, outline, p } from '../testEditor'
import { handlePaste } from './handlePaste'

/**
 * `isCodeLine` needs both parts: a monospace font and white space that is exactly `pre`.
 */
const mono = 'font-family: Menlo, monospace; white-space: pre'
/**
 * Here the outer element has the font and white space, and the lines inside it have only colours.
 */
const desktop = (...lines: string[]) =>
  `<div style="color: #d4d4d4; ${mono}">${lines.map((line) => `<div><span style="color: #d4d4d4">${line}</span></div>`).join('')}</div>`
/**
 * The outline shows line breaks as a backslash and "n", so they are escaped twice here, while
 * `text` has real ones.
 */
const code = 'codeBlock("def f(x):\\n    return x + 2\\n\\nprint(f(2))")'
const text = 'def f(x):\n    return x + 2\n\nprint(f(2))'

// The rows also cover the limits: a single line of code and prose in a monospace font must both
// become paragraphs.
it.each([
  [
    'lines of a page',
    `<div style="${mono}"><div>def f(x):</div><div>    return x + 2</div><br><div>print(f(2))</div></div>`,
    text,
    `paragraph("Try"), ${code}`,
  ],
  [
    'code lines copied as separate blocks, between paragraphs',
    `<p>Before</p><div style="${mono}">def f(x):</div><div style="${mono}">    return x + 2</div><br style="${mono}"><div style="${mono}">print(f(2))</div><p>After</p>`,
    `Before\n${text}\nAfter`,
    `paragraph("TryBefore"), ${code}, paragraph("After")`,
  ],
  [
    'a few lines from a desktop program',
    desktop('const a = 1', 'let b'),
    'const a = 1\nlet b',
    'paragraph("Try"), codeBlock("const a = 1\\nlet b")',
  ],
  [
    'code that ends with a line break',
    '<pre><code class="language-js"><span>const</span> a = 1\nlet b\n</code></pre>',
    'const a = 1\nlet b\n',
    'paragraph("Try"), codeBlock("const a = 1\\nlet b")',
  ],
  [
    'code whose lines are block elements, between paragraphs',
    '<p>See</p><pre><code><div>def f(x):</div>\n<div>    return x + 2</div><div><br></div><div>print(f(2))</div></code></pre><p>Done</p>',
    `See\n${text}\nDone`,
    `paragraph("TrySee"), ${code}, paragraph("Done")`,
  ],
  [
    'code whose lines are displayed as blocks',
    '<p>See</p><pre><span style="display: block">let a</span><span style="display: block">  let b</span></pre><p>Done</p>',
    'See\nlet a\n  let b\nDone',
    'paragraph("TrySee"), codeBlock("let a\\n  let b"), paragraph("Done")',
  ],
  ['a few words of code as text', desktop('npm install'), 'npm install', 'paragraph("Trynpm install")'],
  [
    'prose from a code editor as text',
    desktop('Dear all,', 'we meet on Monday.'),
    'Dear all,\nwe meet on Monday.',
    'paragraph("TryDear all,"), paragraph("we meet on Monday.")',
  ],
  [
    'a message with preserved line breaks',
    '<div style="white-space: pre-wrap">one\n  two, moved in</div><p>end</p>',
    'one\n  two, moved in\n\nend',
    'paragraph("Tryone"), paragraph("  two, moved in"), paragraph("end")',
  ],
])('pastes %s', (_name, html, plain, written) => {
  const { editor, session } = openEditor(doc(p('Try')))
  // The paragraph opens at 0 and its text starts at 1, so 4 is the end of "Try".
  editor.commands.setTextSelection(4)
  const clipboardData = {
    files: [],
    // Other types, such as RTF, give an empty string, so the path for pictures isn't taken.
    getData: (type: string) => ({ 'text/html': html, 'text/plain': plain })[type] ?? '',
  }
  const event = Object.assign(new Event('paste'), { clipboardData }) as unknown as ClipboardEvent
  // The empty slice keeps the test off the path for content copied from the editor itself.
  handlePaste(session, editor.view, event, editor.state.doc.slice(0, 0))
  expect(outline(editor)).toBe(written)
})
