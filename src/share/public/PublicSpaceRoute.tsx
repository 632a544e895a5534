import { PublicNotebookView } from './PublicNotebookView'
import { PublicSpaceIndex } from './PublicSpaceIndex'

/** What anybody may read here: one notebook, or the list of all that are listed. */
export function PublicSpaceRoute({ token }: { token?: string }) {
  return token ? <PublicNotebookView key={token} token={token} /> : <PublicSpaceIndex />
}
