import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { AppProvider } from '@/shell/store'
import { DesktopKnowledgeTreeHost } from './DesktopKnowledgeTreeHost'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import { treeStore } from './treeStore'

beforeEach(async () => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }))
  Element.prototype.scrollIntoView ??= () => {}
  await changeLanguage('en')
  vi.spyOn(knowledgeTreeApi, 'listShared').mockResolvedValue({ nodes: [] })
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('the name of the first note in an empty space is typed to its end though the tree loads meanwhile', async () => {
  const list = vi.spyOn(knowledgeTreeApi, 'list').mockResolvedValue({ nodes: [] })
  const create = vi.spyOn(knowledgeTreeApi, 'create').mockReturnValue(new Promise(() => {}))
  render(<DesktopKnowledgeTreeHost />, { wrapper: AppProvider })
  await act(treeStore.settled)
  await userEvent.click(screen.getByRole('button', { name: 'Create at the top level' }))
  await userEvent.click(await screen.findByRole('menuitem', { name: 'Rich text note' }))
  await userEvent.keyboard('Shopping')
  list.mockReturnValue(new Promise(() => {}))
  act(() => void treeStore.reload())
  await userEvent.keyboard(' list{Enter}')
  expect(create).toHaveBeenCalledWith(expect.objectContaining({ title: 'Shopping list' }))
})
