/* Typed access to fields of caught values, which can be anything. */

/** `fallback`: for values without a message. */
export function messageOf(error: unknown, fallback = String(error)): string {
  return (error instanceof Error && error.message) || fallback
}

export const nameOf = (error: unknown) => (error as { name?: string } | null | undefined)?.name

export const codeOf = (error: unknown) => (error as { code?: string } | null | undefined)?.code

/** The HTTP status of a failed request. undefined if there was no response. */
export const statusOf = (error: unknown) => (error as { status?: number } | null | undefined)?.status
