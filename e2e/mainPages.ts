import type { Page, Request } from 'playwright-core'
import { expect } from 'vitest'
import { nextFrames } from './world'

/** The eight main pages, as the navigation names them. */
export const mainPages = {
  en: ['Notes', 'Tasks', 'Daily records', 'Mind Maps', 'Files', 'Share management', 'AI Chat', 'Settings'],
  'zh-CN': ['笔记', '待办事项', '每日记录', '思维导图', '文件管理', '分享管理', 'AI 问答', '设置'],
}

export async function openMainPage(page: Page, name: string): Promise<void> {
  // Every window starts on this page.
  if (name === mainPages.en[0] || name === mainPages['zh-CN'][0]) return page.locator('main').waitFor()
  const isPhone = (page.viewportSize()?.width ?? 0) < 768
  if (isPhone) await page.locator('[data-mobile-drawer-trigger]:visible').first().click()
  await page.getByRole('navigation').getByRole('button', { name, exact: true }).first().click()
  if (name !== mainPages.en[7] && name !== mainPages['zh-CN'][7]) {
    // An open note also has a heading, which may still be shown.
    const isPage = { hasNot: page.locator('textarea'), hasNotText: /^(All Notes|所有笔记)$/ }
    await page.getByRole('heading', { level: 1 }).filter(isPage).first().waitFor()
    return
  }
  await page
    .getByRole('dialog')
    .getByRole('tab', { name: /^(Data|数据管理)$/ })
    .click()
  await page.getByRole('dialog').getByRole('tabpanel').getByRole('heading').first().waitFor()
}

/** Returns a function that resolves when the page has rendered the responses to all requests sent since. */
export function watchRequests(page: Page): () => Promise<void> {
  const open = new Set<Request>()
  const close = (request: Request) => open.delete(request)
  page.on('request', (request) => open.add(request))
  page.on('requestfinished', close)
  page.on('requestfailed', close)
  return async () => {
    do {
      await expect.poll(() => open.size).toBe(0)
      await nextFrames(page)
    } while (open.size > 0)
  }
}
