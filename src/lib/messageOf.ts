/** What an error says of itself, else `otherwise`. */
export function messageOf(error: unknown, otherwise = String(error)): string {
  return (error instanceof Error && error.message) || otherwise
}
