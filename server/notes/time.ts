/** `YYYY-MM-DD HH:MM:SS` in UTC: the one form in which times are stored and sent. */
export const serverTimestamp = (time = new Date()) => time.toISOString().slice(0, 19).replace('T', ' ')
