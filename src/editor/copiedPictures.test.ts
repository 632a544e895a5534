/*
 * Sends the HTML of one image through embedPictures and restorePictures, first unchanged and then
 * with a different server address in it.
 */
import { expect, it } from 'vitest'
import { embedPictures, restorePictures } from './copiedPictures'
import { doc, openEditor, p } from './testEditor'

const file = '/api/attachments/11111111-1111-4111-8111-111111111111'

it('a copied image becomes the stored file again only on the same server', () => {
  const { editor } = openEditor(doc(p('a')))
  const copy = document.createElement('div')
  const own = `<img src="${file}" width="300" data-image-rotation="90">`
  copy.innerHTML = `<p data-pm-slice="1 1 []">a ${own}</p>`
  embedPictures(copy, editor.view)
  // The image isn't loaded yet, so only its absolute address is copied.
  expect(copy.querySelector('img')?.getAttribute('src')).toBe(location.origin + file)
  // Comparing the whole string shows that width and rotation return with the address, and that the
  // slice attribute on the paragraph survives.
  expect(restorePictures(copy.innerHTML)).toBe(`<p data-pm-slice="1 1 []">a ${own}</p>`)
  // Changing the recorded server is enough: the saved original is still there but is ignored, so
  // the image keeps its absolute address.
  const elsewhere = copy.innerHTML.replace(/(data-stored-at=")[^"]+/, '$1https://other.test/api')
  expect(restorePictures(elsewhere)).toContain(`<img src="${location.origin + file}"`)
})
