/** The browser for the journeys: the one the setting names, else the first on PATH. */
export function findChromium(): string | undefined
