/*
 * Compares the schema of the visible editor with the headless schema and the table of node kinds,
 * so that a node added to the editor alone fails here. The messages name the file to complete.
 */
import { expect, it } from 'vitest'
import { getHeadlessSchema } from '@/content/headlessExtensions'
import { nodeKindOf } from '@/content/nodeKinds'
import { openEditor } from './testEditor'

it('search, outline, saving and conversions support every node and mark', () => {
  for (const [name, { isLeaf, isTextblock, isInline, spec }] of Object.entries(openEditor('').editor.schema.nodes)) {
    if (name === 'doc' || name === 'text') continue
    const kind = nodeKindOf(name)
    expect(getHeadlessSchema().nodes, 'content/headlessExtensions.ts').toHaveProperty(name)
    expect(kind, `${name} in content/nodeKinds.ts`).toMatchObject({
      holds: isLeaf ? 'nothing' : isTextblock ? 'text' : 'blocks',
      ...(isInline && { isInline }),
    })
    // A missing `hasId` counts as false, so the table must agree with the schema in both
    // directions.
    expect(kind?.hasId ?? false, `hasId of ${name} in content/nodeKinds.ts`).toBe('blockId' in (spec.attrs ?? {}))
  }
})
