/*
 * Renders headings that carry their source position and the id registered for it in
 * `PreviewContext`. Both depend on `useSourcePosition`, which other elements of the preview share.
 */
import type { Element } from 'hast'
import { type ComponentProps, use } from 'react'
import { PreviewContext, SegmentStartContext } from './context'

type Tag = 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6'

/**
 * Offsets of a node count from the start of its segment: 35 in a segment that starts at 1200 gives
 * 1235. Nodes without a position give undefined.
 */
export function useSourcePosition(node: Element | undefined): number | undefined {
  const start = use(SegmentStartContext)
  const offset = node?.position?.start.offset
  return offset === undefined ? undefined : start + offset
}

/** A heading with the id used by links within the note. */
function createHeading(Tag: Tag) {
  return function Heading({ node, ...rest }: Omit<ComponentProps<Tag>, 'ref'> & { node?: Element }) {
    const position = useSourcePosition(node)
    const { headingIds } = use(PreviewContext)
    const id = position === undefined ? undefined : headingIds.get(position)
    // A heading that isn't in the map keeps the id it came with, if any.
    return <Tag {...rest} id={id ?? rest.id} data-md-pos={position} />
  }
}

export const headings = {
  h1: createHeading('h1'),
  h2: createHeading('h2'),
  h3: createHeading('h3'),
  h4: createHeading('h4'),
  h5: createHeading('h5'),
  h6: createHeading('h6'),
}
