/*
 * Renders a small component, replaces its texts as a translating browser would, and checks that
 * React can still change, insert and remove them. The expected strings show which texts are back
 * in React's hands: those without « ».
 */
import { render } from '@testing-library/react'
import { expect, it } from 'vitest'
import { tolerateTranslation } from './tolerateTranslation'

/** Does what the translation of a browser does. */
async function translate(root: Element): Promise<void> {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const originals: Text[] = []
  // Collects the texts before replacing them: the walker can't go on from a node that has left the
  // document.
  while (texts.nextNode()) originals.push(texts.currentNode as Text)
  for (const text of originals) {
    const translation = document.createElement('font')
    translation.textContent = `«${text.data}»`
    text.replaceWith(translation)
  }
  // The page's own code continues in a later task.
  await new Promise((resolve) => setTimeout(resolve))
}

function Row({ isSaved = false, count = 1 }) {
  return (
    <p>
      {isSaved && <b>!</b>}
      {!isSaved && 'Saving'}
      <i>{count} words</i>
      {isSaved && 'Saved'}
    </p>
  )
}

it('continues to update a page that the browser has translated', async () => {
  tolerateTranslation()
  const { container, rerender, unmount } = render(<Row />)
  await translate(container)
  expect(container.textContent).toBe('«Saving»«1»« words»')
  // Only the number changes, so only its text returns; the other two stay translated.
  rerender(<Row count={2} />)
  expect(container.textContent).toBe('«Saving»2« words»')
  rerender(<Row isSaved count={2} />)
  expect(container.textContent).toBe('!2« words»Saved')
  await translate(container)
  rerender(<Row count={3} />)
  // « words» has been translated twice without an update in between, hence the double marks.
  expect(container.textContent).toBe('Saving3«« words»»')
  unmount()
  expect(container.textContent).toBe('')
})
