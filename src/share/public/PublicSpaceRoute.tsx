/*
 * Shows one notebook for a token, otherwise the index; `key` resets state per token.
 */
import { PublicNotebookView } from './PublicNotebookView'
import { PublicSpaceIndex } from './PublicSpaceIndex'

export function PublicSpaceRoute({ token }: { token?: string }) {
  return token ? <PublicNotebookView key={token} token={token} /> : <PublicSpaceIndex />
}
