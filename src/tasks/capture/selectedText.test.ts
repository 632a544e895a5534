import { expect, it } from 'vitest'
import { titleFrom } from './selectedText'

it.each([
  ['- [ ] 联系作者王老师', '联系作者王老师'],
  ['  * [x] Call Ann\n- [ ] Write to Ben', 'Call Ann'],
  ['1. [ ] Pack', 'Pack'],
  ['> - milk', 'milk'],
  ['\n## Shopping', 'Shopping'],
  ['- [ ] \nBread', 'Bread'],
  ['-5 °C tonight: cover the roses', '-5 °C tonight: cover the roses'],
  ['3. Mai: Geburtstag', '3. Mai: Geburtstag'],
  ['#garden weed', '#garden weed'],
  ['[1] Smith, 2020', '[1] Smith, 2020'],
])('%j gives the task title %j', (text, title) => {
  expect(titleFrom(text)).toBe(title)
})
