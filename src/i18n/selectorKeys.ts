/** All that `useTranslation` needs of i18next, which the build leaves out: it reads keys that are functions. Ours are names. */
export const keyFromSelector = String
