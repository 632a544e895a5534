/** One rule for every recipient: something, an at sign, and a name with a point in it. */
export const EMAIL_ADDRESS_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
