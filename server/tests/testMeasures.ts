declare module 'vitest' {
  interface TaskMeta {
    /** The longest time that others waited, in milliseconds, by what they waited for. */
    waits?: Record<string, number>
  }
}

/** `npm run bench floods` runs these tests at full size, and prints the `waits` that they leave. Other runs need no clock. */
export const isBench = !!process.env.SORNA_BENCH
/** `SORNA_FLOOD_SECONDS=600 npm run bench floods`: ten minutes of everything at once, and texts as long as requests. */
export const floodSeconds = Number(process.env.SORNA_FLOOD_SECONDS || 0)
