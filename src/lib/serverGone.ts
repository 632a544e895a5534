import { createValue } from './value'

/** What the page says of the server. An answer that comes all the same knows better. */
export const isServerGone = createValue(false)
