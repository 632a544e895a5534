import { Editor } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import { expect, it } from 'vitest'
import { footnoteDefinition, footnoteReference } from '.'
import { getFootnoteNumber } from './footnotes/footnoteNumbers'

it('numbers footnotes by their first reference, and again when one moves', () => {
  const reference = (identifier: string) => ({ type: 'footnoteReference', attrs: { identifier } })
  const paragraph = (...content: object[]) => ({ type: 'paragraph', content })
  const editor = new Editor({
    extensions: [StarterKit, footnoteReference, footnoteDefinition],
    content: { type: 'doc', content: [paragraph(reference('b'), reference('a'), reference('b')), paragraph()] },
  })
  const numbers = () => ['a', 'b', 'c'].map((identifier) => getFootnoteNumber(editor.state, identifier))
  expect(numbers()).toEqual([2, 1, 0])
  editor.commands.insertContentAt(1, 'typed')
  expect(numbers()).toEqual([2, 1, 0])
  editor.commands.insertContentAt(1, reference('a'))
  expect(numbers()).toEqual([1, 2, 0])
  editor.commands.setContent({ type: 'doc', content: [paragraph(reference('c'))] })
  expect(numbers()).toEqual([0, 0, 1])
})
