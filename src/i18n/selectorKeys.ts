/** Replaces i18next in the build: `useTranslation` only needs this function, and our keys are always strings. */
export const keyFromSelector = String
