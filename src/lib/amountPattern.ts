/** Numbers that must not be split at their spaces: amounts of money, dates, times, percentages, phone numbers. */
export const amountPattern =
  /(?:\p{Sc}[ \u00a0\u202f])?[^\s\p{L}]{0,8}\d(?:°\p{L}|[^\s\p{L}]|[年月日元])*(?:[ \u00a0\u202f]\d{2}(?:[^\s\p{L}]|[年月日元])*){0,5}(?:[ \u00a0\u202f]?(?:[\p{Sc}%‰]|°\p{L}?))*/gu
