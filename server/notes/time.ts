/** `YYYY-MM-DD HH:MM:SS` in UTC, the format of all stored and sent times. */
export const serverTimestamp = (time = new Date()) => time.toISOString().slice(0, 19).replace('T', ' ')
