/* What is caught can be anything. */

/** What an error says of itself, else `otherwise`. */
export function messageOf(error: unknown, otherwise = String(error)): string {
  return (error instanceof Error && error.message) || otherwise
}

export const nameOf = (error: unknown) => (error as { name?: string } | null | undefined)?.name

export const codeOf = (error: unknown) => (error as { code?: string } | null | undefined)?.code

/** The HTTP status of a refusal; none when no answer came. */
export const statusOf = (error: unknown) => (error as { status?: number } | null | undefined)?.status
