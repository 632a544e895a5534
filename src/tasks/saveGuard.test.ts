/*
 * Checks that wrapped updates reach the API in call order, with the custom repeat rule normalized.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { installTaskUpdateSafety } from './saveGuard'

it('sends a changed repeat rule before an immediately following completion', () => {
  const sent: object[] = []
  // Has to precede the installation, or the spy would replace the wrapper.
  vi.spyOn(api, 'updateTask').mockImplementation(async (_id, change) => {
    sent.push(change)
    return { generatedTask: null } as never
  })
  installTaskUpdateSafety()
  void api.updateTask('a', { repeatRule: 'weekly', repeatInterval: 3, repeatRuleJson: null }, 'one value')
  void api.updateTask('a', { repeatRuleJson: '{"frequency": "week"}' }, 'one value')
  // Nothing was awaited before this, so an update sent asynchronously would land after it.
  sent.push({ isCompleted: 1 })
  expect(sent).toEqual([
    { repeatRule: 'weekly', repeatInterval: 3, repeatRuleJson: null },
    { repeatRuleJson: '{"frequency":"week"}' },
    { isCompleted: 1 },
  ])
})
