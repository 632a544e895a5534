import type { Element } from 'hast'
import { type ComponentProps, use } from 'react'
import { PreviewContext, SegmentStart } from './context'

type Tag = 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6'

export function usePosition(node: Element | undefined): number | undefined {
  const start = use(SegmentStart)
  const offset = node?.position?.start.offset
  return offset === undefined ? undefined : start + offset
}

/** A heading with the id used by links within the note. */
function heading(Tag: Tag) {
  return function Heading({ node, ...rest }: Omit<ComponentProps<Tag>, 'ref'> & { node?: Element }) {
    const position = usePosition(node)
    const { headingIds } = use(PreviewContext)
    const id = position === undefined ? undefined : headingIds.get(position)
    return <Tag {...rest} id={id ?? rest.id} data-md-pos={position} />
  }
}

export const headings = {
  h1: heading('h1'),
  h2: heading('h2'),
  h3: heading('h3'),
  h4: heading('h4'),
  h5: heading('h5'),
  h6: heading('h6'),
}
