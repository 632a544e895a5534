/**
 * An amount with its sign, which many languages part from it by a blank; also a day, a time, a share, a temperature, a telephone
 * number.
 */
export const amountPattern =
  /(?:\p{Sc}[ \u00a0\u202f])?[^\s\p{L}]{0,8}\d(?:°\p{L}|[^\s\p{L}]|[年月日元])*(?:[ \u00a0\u202f]\d{2}(?:[^\s\p{L}]|[年月日元])*){0,5}(?:[ \u00a0\u202f]?(?:[\p{Sc}%‰]|°\p{L}?))*/gu
