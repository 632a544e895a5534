import type { ReactNode } from 'react'

/** Names a part of the page for whoever reads the component tree, and draws nothing of its own. */
export function NamedSection({ children }: { id?: string; children: ReactNode }) {
  return children
}
