import { PublicNotebookView } from './PublicNotebookView'
import { PublicSpaceIndex } from './PublicSpaceIndex'

/** The public pages: one notebook, or without a token the list of all. */
export function PublicSpaceRoute({ token }: { token?: string }) {
  return token ? <PublicNotebookView key={token} token={token} /> : <PublicSpaceIndex />
}
