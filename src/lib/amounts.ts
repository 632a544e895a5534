/** An amount with its sign, which many languages part from it by a blank; also a day, a time, a share. */
export const amounts =
  /(?:\p{Sc}[ \u00a0\u202f])?[^\s\p{L}]{0,8}\d(?:[^\s\p{L}]|[年月日元]|[ \u00a0\u202f](?=\d{3}(?!\d)|[\p{Sc}%‰]))*/gu
