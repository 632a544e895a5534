/*
 * Checks which archive paths count as SiYuan documents, and which file name results from them.
 */
import { describe, expect, it } from 'vitest'
import { detectSiyuanWorkspace, normalizeSiyuanPackageName } from './siyuanWorkspace'

const handedOn = (filename: string, ...names: string[]) =>
  normalizeSiyuanPackageName(filename, detectSiyuanWorkspace(names).rootName)

describe('archives of SiYuan', () => {
  it('are detected by their documents', () => {
    // Backslashes, a leading separator and upper case are accepted. A bare `.sy` has no name
    // before the extension and isn't counted.
    expect(detectSiyuanWorkspace(['\\Notes\\data\\box\\', 'Notes\\data\\box\\a.SY', 'Notes/a.png', '.sy'])).toEqual({
      isSiyuanWorkspace: true,
      syFileCount: 1,
      rootName: 'Notes',
    })
    expect(detectSiyuanWorkspace(['a.md', 'x/.sy']).isSiyuanWorkspace).toBe(false)
  })

  // Two top folders or just `data` leave the archive's own name. A document at the top level
  // serves as the root itself, hence `doc.sy.sy.zip`.
  it.each([
    ['old.sy.ZIP', ['A/doc.sy'], 'old.sy.ZIP'],
    ['export.zip', ['data/box/doc.sy'], 'export.sy.zip'],
    ['a.zip', ['One/doc.sy', 'Two/doc.sy'], 'a.sy.zip'],
    ['a.zip', ['Work: 2024/doc.sy'], 'Work- 2024.sy.zip'],
    ['.zip', ['data/doc.sy'], 'siyuan-workspace.sy.zip'],
    ['a.zip', ['doc.sy'], 'doc.sy.sy.zip'],
  ])('get the extension .sy.zip: %s', (filename, names, expected) => {
    expect(handedOn(filename, ...names)).toBe(expected)
  })
})
