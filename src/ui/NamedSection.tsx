import type { ReactNode } from 'react'

/** Marks a section in React's component tree by its `id`. Renders only its children. */
export function NamedSection({ children }: { id?: string; children: ReactNode }) {
  return children
}
