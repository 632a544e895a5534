import { render } from '@testing-library/react'
import { expect, it } from 'vitest'
import { tolerateTranslation } from './tolerateTranslation'

/** Does what the translation of a browser does. */
function translate(root: Element): void {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const originals: Text[] = []
  while (texts.nextNode()) originals.push(texts.currentNode as Text)
  for (const text of originals) {
    const translation = document.createElement('font')
    translation.textContent = `«${text.data}»`
    text.replaceWith(translation)
  }
}

function Row({ isSaved = false, name = 'Name' }) {
  return (
    <p>
      {isSaved && <b>!</b>}
      {!isSaved && 'Saving'}
      <i>{name}</i>
      {isSaved && 'Saved'}
    </p>
  )
}

it('continues to render a page that the browser has translated', () => {
  tolerateTranslation()
  const { container, rerender, unmount } = render(<Row />)
  translate(container)
  expect(container.textContent).toBe('«Saving»«Name»')
  rerender(<Row isSaved />)
  expect(container.textContent).toBe('!«Name»Saved')
  translate(container)
  rerender(<Row name="Title" />)
  expect(container.textContent).toBe('SavingTitle')
  unmount()
  expect(container.textContent).toBe('')
})
