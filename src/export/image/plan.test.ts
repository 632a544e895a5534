/*
 * Checks the calculations behind image exports, namely page layout, column widths and the sharing
 * out of table width, and then the way requests are answered. The calculations run on plain
 * numbers or a detached table, so nothing has to be laid out.
 */
import { expect, it } from 'vitest'
import { columnPercentages, estimateColumnWidths } from '../tables'
import { distributeWidth } from '../wideParts'
import { planImageExportLayout } from './render'
import { requestNoteImageExport, settleNoteImageExportRequest } from './request'

// The reduced scales keep the image at 16384 pixels in height: 16384 / 9000 = 1.8204 and 16384 /
// 12000 = 1.3653. `auto` splits sooner than `long`, here already at 9500.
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
  // Every string contains the empty one, so rows without a warning need this check of their own.
  if (!warning) expect(plan.warning).toBeUndefined()
})

// The last share takes up the rounding, so that the sum is 100: 33.3333 + 33.3333 + 33.3334.
it.each([
  ['<tr><td width="100"></td><td style="width: 200px"></td><td></td></tr>', [20, 40, 40]],
  ['<tr><td width="100"></td><td width="200"></td><td width="400"></td></tr>', [14.2857, 28.5714, 57.1429]],
  ['<tr><td></td><td></td><td></td></tr>', [33.3333, 33.3333, 33.3334]],
  ['<colgroup><col span="2" width="90"></colgroup><tr><td colspan="2" width="300"></td></tr>', [50, 50]],
  ['<tr><td colspan="2" data-colwidth="100,300"></td></tr>', [25, 75]],
])('estimates the column widths of %s', (html, expected) => {
  const table = document.createElement('table')
  table.innerHTML = html
  expect(columnPercentages(estimateColumnWidths(table))).toEqual(expected)
})

// In the second row, 600 * 30 / 300 = 60 is less than the 100 needed, so the first column gets 100
// and the others share 500 as 60 to 210.
it.each([
  ['by what they would like', [10, 10, 10], [30, 60, 210], [60, 120, 420]],
  ['but at least what their words need', [100, 90, 10], [30, 60, 210], [100, 111, 389]],
  ['exactly that where no more is there', [200, 200, 200], [1, 1, 1], [200, 200, 200]],
])('distributes the width of a table %s', (_, least, wanted, expected) => {
  expect(distributeWidth(600, least, wanted).map(Math.round)).toEqual(expected)
})

it('settles each request exactly once', async () => {
  const ids: string[] = []
  const note = { id: 'n', title: 'Note', createdAt: '2024-01-02 03:04:05', updatedAt: 'never' }
  const listen = (event: Event) => {
    const { requestId, note: sent } = (event as CustomEvent).detail
    ids.push(requestId)
    expect(sent).toEqual({ id: 'n', title: 'Note', createdAt: '2024-01-02T03:04:05.000Z' })
  }
  window.addEventListener('sorna:note-image-export-request', listen)
  // The listener is removed right after the calls, so the events must be sent synchronously. The
  // same note twice must still give separate requests.
  const [first, second] = [requestNoteImageExport(note), requestNoteImageExport(note)]
  window.removeEventListener('sorna:note-image-export-request', listen)
  settleNoteImageExportRequest(ids[0] as string, true)
  // Must have no effect: the first answer, true, stands.
  settleNoteImageExportRequest(ids[0] as string, false)
  settleNoteImageExportRequest(ids[1] as string, false)
  expect(await Promise.all([first, second])).toEqual([true, false])
})
