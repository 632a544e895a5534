import { expect, it } from 'vitest'
import { columnPercentages, estimateColumnWidths } from '../tables'
import { planImageExportLayout } from './render'
import { requestNoteImageExport, settleNoteImageExportRequest } from './request'

it.each([
  ['auto', 5000, 'long', 2, ''],
  ['auto', 9000, 'long', 1.8204, '1.82'],
  ['auto', 9500, 'pages', 2, 'split'],
  ['long', 12000, 'long', 1.3653, '1.37'],
  ['long', 20000, 'pages', 2, 'split'],
  ['pages', 20000, 'pages', 2, ''],
] as const)('plans %s for a page of %i px: %s', (layout, height, mode, scale, warning) => {
  const plan = planImageExportLayout({ width: 794, height, requestedScale: 2, layout })
  expect(plan).toMatchObject({ mode, scale: expect.closeTo(scale, 3) })
  expect(plan.warning ?? '').toContain(warning)
  if (!warning) expect(plan.warning).toBeUndefined()
})

it.each([
  ['<tr><td width="100"></td><td style="width: 200px"></td><td></td></tr>', [20, 40, 40]],
  ['<tr><td width="100"></td><td width="200"></td><td width="400"></td></tr>', [14.2857, 28.5714, 57.1429]],
  ['<tr><td></td><td></td><td></td></tr>', [33.3333, 33.3333, 33.3334]],
  ['<colgroup><col span="2" width="90"></colgroup><tr><td colspan="2" width="300"></td></tr>', [50, 50]],
  ['<tr><td colspan="2" data-colwidth="100,300"></td></tr>', [25, 75]],
])('gives the columns of %s their share', (html, expected) => {
  const table = document.createElement('table')
  table.innerHTML = html
  expect(columnPercentages(estimateColumnWidths(table))).toEqual(expected)
})

it('breaks no word of a column while another has room to spare', () => {
  const table = document.createElement('table')
  table.innerHTML = `<tr><td>Identification</td>${'<td>1</td>'.repeat(4)}<td>${'a longer remark '.repeat(5)}</td></tr>`
  const [first = 0, second = 0, ...others] = columnPercentages(estimateColumnWidths(table))
  const [lettersOfPage, padding] = [72, 4]
  expect((first / 100) * lettersOfPage).toBeGreaterThan('Identification'.length + padding - 1)
  expect(others.at(-1)).toBeGreaterThan(2 * second)
})

it('answers each request once, and none for ever', async () => {
  const ids: string[] = []
  const note = { id: 'n', title: 'Note', createdAt: '2024-01-02 03:04:05', updatedAt: 'never' }
  const listen = (event: Event) => {
    const { requestId, note: sent } = (event as CustomEvent).detail
    ids.push(requestId)
    expect(sent).toEqual({ id: 'n', title: 'Note', createdAt: '2024-01-02T03:04:05.000Z' })
  }
  window.addEventListener('sorna:note-image-export-request', listen)
  const [first, second] = [requestNoteImageExport(note), requestNoteImageExport(note)]
  window.removeEventListener('sorna:note-image-export-request', listen)
  settleNoteImageExportRequest(ids[0] as string, true)
  settleNoteImageExportRequest(ids[0] as string, false)
  settleNoteImageExportRequest(ids[1] as string, false)
  expect(await Promise.all([first, second])).toEqual([true, false])
})
