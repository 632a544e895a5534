declare module 'vitest' {
  interface TaskMeta {
    /** The longest delays of other requests in milliseconds, by cause. */
    waits?: Record<string, number>
  }
}

/** `npm run bench floods` runs these tests at full size and prints the measured delays. Other runs don't measure. */
export const isBench = !!process.env.SORNA_BENCH
/** With `SORNA_FLOOD_SECONDS=600`, `npm run bench floods` runs for ten minutes with texts of maximum length. */
export const floodSeconds = Number(process.env.SORNA_FLOOD_SECONDS || 0)
