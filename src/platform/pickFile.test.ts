/*
 * Follows the hidden file field through its life: it joins the page when a dialog opens, gives way
 * to the field of a newer dialog, and goes once a file is chosen or the dialog is cancelled.
 */
import { expect, it, vi } from 'vitest'
import { pickFile } from './pickFile'

it('keeps its field on the page while the file dialog is open, and never more than one', async () => {
  const fields = () => [...document.querySelectorAll<HTMLInputElement>('input[type=file]')]
  const onOutsideClick = vi.fn()
  document.addEventListener('click', onOutsideClick)
  const file = new File(['text'], 'a.txt')

  // An older browser, which doesn't report that the dialog was cancelled.
  void pickFile()
  // Removes the field of the call above, whose promise then never settles, so the test must not
  // await it.
  const picked = pickFile()
  const [field, ...others] = fields()
  expect(others).toEqual([])
  // The setter of `files` takes only a FileList, so an own property covers it.
  Object.defineProperty(field, 'files', { value: [file] })
  field?.dispatchEvent(new Event('change'))
  expect(await picked).toBe(file)

  const cancelled = pickFile()
  fields()[0]?.dispatchEvent(new Event('cancel'))
  expect(await cancelled).toBeNull()
  expect(fields()).toEqual([])
  expect(onOutsideClick).not.toHaveBeenCalled()
})

it('opens one file dialog after a double click', () => {
  // `detail` counts the clicks: 1 opens the dialog, 2 is ignored.
  const open = vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
  const button = document.createElement('button')
  button.onclick = () => void pickFile()
  for (const detail of [1, 2]) button.dispatchEvent(new MouseEvent('click', { detail }))
  expect(open).toHaveBeenCalledOnce()
})
