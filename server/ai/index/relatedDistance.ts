/*
 * Determines the distance below which a text counts as related to a question. Models have different scales: unrelated
 * texts may have a distance of 0.2 or of 0.9. Therefore, the question is also compared with texts on unusual subjects.
 */

export const unrelatedTexts: readonly string[] = [
  'The ferry crosses the strait twice a day, except in winter storms.',
  'Clay is kneaded before it is thrown on the wheel, so that no air stays in it.',
  'The referee stopped the match after the second set because of the rain.',
  'Lichen grows a few millimetres a year on the northern side of the rocks.',
  '渡轮每天两次横渡海峡，冬季风暴时停航。',
  '陶土上转盘之前要反复揉捏，排出里面的空气。',
  '裁判因为下雨在第二盘之后中止了比赛。',
  '地衣在岩石北侧每年只生长几毫米。',
]

/** The distance to the second nearest text, because the question may happen to be about the subject of the nearest. */
export function measureUnrelatedDistance(question: readonly number[], others: readonly (readonly number[])[]): number {
  const distances = others.map((other) => cosineDistance(question, other)).sort((a, b) => a - b)
  return distances[1] ?? 1
}

/** The maximum distance of related notes. `best`: of the nearest note, `distanceToUnrelated`: of unrelated texts. */
export const getMaxRelatedDistance = (best: number, distanceToUnrelated: number) =>
  Math.min(distanceToUnrelated * 0.9, best + (distanceToUnrelated - best) * 0.6)

function cosineDistance(one: readonly number[], other: readonly number[]): number {
  const dot = one.reduce((sum, value, index) => sum + value * (other[index] ?? 0), 0)
  return 1 - dot / (Math.hypot(...one) * Math.hypot(...other) || 1)
}
