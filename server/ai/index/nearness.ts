/*
 * How near a text has to lie to a question to have to do with it. Each model has distances of its own: for some, texts
 * without anything in common lie at 0.2, for others at 0.9. So the question is also compared with texts that have to do
 * with hardly any.
 */

export const strangers: readonly string[] = [
  'The ferry crosses the strait twice a day, except in winter storms.',
  'Clay is kneaded before it is thrown on the wheel, so that no air stays in it.',
  'The referee stopped the match after the second set because of the rain.',
  'Lichen grows a few millimetres a year on the northern side of the rocks.',
  '渡轮每天两次横渡海峡，冬季风暴时停航。',
  '陶土上转盘之前要反复揉捏，排出里面的空气。',
  '裁判因为下雨在第二盘之后中止了比赛。',
  '地衣在岩石北侧每年只生长几毫米。',
]

/** One of the strangers may be what somebody asks about, so the nearest doesn't count. */
export function unrelatedDistance(question: readonly number[], others: readonly (readonly number[])[]): number {
  const distances = others.map((other) => cosineDistance(question, other)).sort((a, b) => a - b)
  return distances[1] ?? 1
}

/** `best`: the nearest of the notes. Nothing counts that lies much nearer to the strangers than to it. */
export const nearEnough = (best: number, apart: number) => Math.min(apart * 0.9, best + (apart - best) * 0.6)

function cosineDistance(one: readonly number[], other: readonly number[]): number {
  const dot = one.reduce((sum, value, index) => sum + value * (other[index] ?? 0), 0)
  return 1 - dot / (Math.hypot(...one) * Math.hypot(...other) || 1)
}
