/*
 * Tests chat, writing help and title suggestions in a real page, with a test provider in place of
 * a model. A test queues the answers, acts in the page, and then looks at the page, at what the
 * server has stored, or at what the provider was asked. World and provider are shared, and the
 * order of the tests counts: the first enters the provider in the settings, and the second and
 * fourth use it without setting it up themselves. The last one creates and activates a profile of
 * its own.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { AiReliableStatus, Note } from '@/api/records'
import type { AiConversation, StoredChatMessage } from '@/api/routes/ai'
import { startTestProvider } from '../server/ai/testProvider'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
let provider: Awaited<ReturnType<typeof startTestProvider>>
beforeAll(async () => {
  world = await createWorld()
  provider = await startTestProvider()
})
afterAll(async () => {
  await world.close()
  await provider.close()
})

/**
 * For steps that wait for the server, the index or an answer, which can take longer than the
 * default time of a poll.
 */
const patient = { timeout: 15_000 }
/**
 * A string has to match the whole name, so "Settings" doesn't also find "Save embedding settings".
 * Expressions are matched as they are.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: typeof name === 'string' })

const openChat = (page: Page) => button(page, 'AI Chat').click()
const answers = (page: Page) => page.locator('.ai-answer')

async function ask(page: Page, question: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Ask a question...' }).fill(question)
  await page.keyboard.press('Enter')
}

/** Old enough to be indexed immediately. */
const write = (title: string, content: string) => {
  const note = { title, content, contentText: content, contentFormat: 'markdown', updatedAt: '2024-05-06 10:00:00' }
  return world.request('/export/import', { method: 'POST', body: { notes: [note] } })
}

it('finds notes by keywords, and by meaning once a model is configured', async () => {
  await write('Lisbon', 'The flight for our vacation leaves on 4 July.')
  await write('Cellar', 'The spare keys hang behind the boiler.')
  const page = await world.open()
  await openChat(page)
  // No model is configured yet, so this answer has to come from the keywords "spare keys" alone.
  await ask(page, 'Where are the spare keys?')
  await answers(page).getByText('behind the boiler').first().waitFor(patient)

  await button(page, 'Settings').click()
  await page.getByRole('tab', { name: 'AI Assistant' }).click()
  await page.getByLabel('Profile name').fill('At home')
  await page.getByRole('combobox', { name: 'Provider' }).click()
  await page.getByRole('option', { name: 'Custom API' }).click()
  await page.getByLabel('API URL', { exact: true }).fill(provider.url)
  await page.getByLabel('API key', { exact: true }).fill(provider.key)
  // The click waits until the button can be used, which covers the time that the list of models
  // takes to load.
  await button(page, 'Choose a model').click(patient)
  await page.getByRole('menuitemradio', { name: 'chat-small' }).click()
  await button(page, 'Save & test').click()
  await page.getByText('Connection succeeded').waitFor(patient)
  await page.getByLabel('Embedding model').fill('text-embedding-test')
  await button(page, 'Save embedding settings').click()
  await button(page, 'Rebuild vector index').click(patient)
  // The confirmation may have either role, and other dialogs can be open beneath it. The last one
  // in the document is meant.
  await page
    .getByRole('alertdialog')
    .or(page.getByRole('dialog'))
    .last()
    .getByRole('button', { name: 'Rebuild' })
    .click()
  const index = async () => (await world.request<AiReliableStatus>('/user-preferences/ai-reliable/status')).index
  // While vectors aren't available the expression gives `false`, which isn't 0, so polling goes
  // on. With vectors but 3 notes pending it gives 3. Only a usable index with nothing left to do
  // gives 0.
  await expect.poll(async () => (await index()).vectorAvailable && (await index()).pending, patient).toBe(0)
  await page.keyboard.press('Escape')

  // The answer arrives in two pieces and holds three special things: a thought, a reference to the
  // first source, and an image on a foreign server. The image must not be requested, because its
  // address could carry text from the notes out.
  provider.queueAnswers({
    pieces: ['<think>Hm.</think>On ', '**4 July** [1].\n\n![x](https://stranger.example/?july)'],
  })
  // Listens from before the question, so that no request made while the answer comes in is missed.
  const loaded: string[] = []
  page.on('request', (request) => loaded.push(request.url()))
  // The note says "vacation" and "leaves", not "holiday" and "begin", so finding it takes the
  // meaning of the words.
  await ask(page, 'When does our holiday begin?')
  await answers(page).getByText('4 July').waitFor(patient)
  await button(page, /^\[1\]/)
    .last()
    .click()
  await expect.poll(() => editor(page).innerText(), patient).toContain('leaves on 4 July')
  expect(loaded.filter((address) => !address.startsWith(world.url))).toEqual([])
  expect(await page.content()).not.toContain(provider.key)
})

it('keeps a long chat when the server or the model fails', async () => {
  const { conversation } = await world.request<{ conversation: AiConversation }>('/ai/conversations', {
    method: 'POST',
    body: { title: 'Long talk' },
  })
  // Odd numbers are questions and even ones answers: 119 becomes "u-119" and 120 "a-120". Each
  // request is awaited, which keeps the messages in order.
  for (let number = 1; number <= 120; number += 1) {
    const role = number % 2 ? 'user' : 'assistant'
    const body = { id: `${role[0]}-${number}`, conversationId: conversation.id, role, content: `Message ${number}` }
    await world.request('/ai/chat-history', { method: 'POST', body })
  }
  // Reads the chat from the server, whatever the page shows. The limit of 500 is well above the
  // 120 messages, so nothing is cut off.
  const stored = async () => {
    const path = `/ai/chat-history?limit=500&conversationId=${conversation.id}`
    return (await world.request<{ messages: StoredChatMessage[] }>(path)).messages.map(({ content }) => content)
  }
  const all = (await stored()).length
  const page = await world.open()
  await openChat(page)
  const last = page.getByRole('article').filter({ hasText: 'Message 120' })
  await last.waitFor(patient)

  // Regenerating must not give up the old answer before a new one exists: after the error, message
  // 120 has to be there again.
  provider.queueAnswers({ status: 500, error: 'Out of order' })
  await last.hover()
  await last.getByRole('button', { name: 'Regenerate' }).click()
  await page.locator('[data-toasts]').getByText('Out of order').waitFor(patient)
  await last.waitFor(patient)

  // Affects only requests of the page, so `stored` still gets through. It also stays in place to
  // the end of the test, as `unroute` below removes only the other route.
  await page.route('**/ai/chat-history/*', (route) => route.abort())
  const first = page.getByRole('article').filter({ hasText: 'Message 119' })
  await first.hover()
  await first.getByRole('button', { name: 'Delete' }).click()
  const isAway = page.locator('[data-toasts]').getByText('The server can’t be reached')
  await isAway.waitFor(patient)
  await first.waitFor(patient)
  expect(await stored()).toHaveLength(all)

  provider.queueAnswers({ pieces: ['Better.'] })
  await last.hover()
  await last.getByRole('button', { name: 'Regenerate' }).click()
  // The new answer takes the place of the old: it is the last message, and the number of messages
  // is the same as before.
  await expect.poll(async () => (await stored()).at(-1), patient).toBe('Better.')
  expect(await stored()).toHaveLength(all)

  // The provider doesn't end this answer by itself, so there is still something to stop. Stopping
  // has to reach the provider as well, and not just hide the rest of the text in the page.
  provider.queueAnswers({ pieces: ['Well, '], isKeptOpen: true })
  await ask(page, 'Go on')
  await answers(page).getByText('Well,').waitFor(patient)
  await button(page, 'Stop').click()
  await page.getByText('Stopped', { exact: true }).waitFor(patient)
  await expect.poll(() => provider.requests.at(-1)?.wasAborted, patient).toBe(true)

  // A rejected message stays in the field after the retries.
  await isAway.waitFor({ ...patient, state: 'hidden' })
  const isChat = /\/api\/ai\/(chat-history|conversations\/)/
  // Reading still works and only changes fail, so the chat stays visible while edits and new names
  // are refused.
  await page.route(isChat, (route) => (route.request().method() === 'GET' ? route.continue() : route.abort()))
  await first.hover()
  await first.getByRole('button', { name: 'Edit' }).click()
  const field = page.getByRole('textbox', { name: 'Edit question' })
  await field.fill('Asked in better words')
  await field.press('Control+Enter')
  // This is the same locator as for the failed deletion. It shows a new message only because the
  // earlier one was awaited as hidden; otherwise it would match at once.
  await isAway.waitFor(patient)
  expect(await field.inputValue()).toBe('Asked in better words')
  await page.locator('li:has([aria-current=true])', { has: button(page, 'Rename chat') }).hover()
  await button(page, 'Rename chat').first().click()
  const name = page.getByRole('textbox', { name: 'Rename chat' })
  await name.fill('A better name')
  // Set up before Enter is pressed, as the request could otherwise fail before anyone listens. The
  // field is read only after that failure.
  const refused = page.waitForEvent('requestfailed', (request) => request.url().includes('/ai/conversations/'))
  await name.press('Enter')
  await refused
  expect(await name.inputValue()).toBe('A better name')
  // From here on the same two fields are sent again without retyping, which shows that what they
  // kept can still be used.
  await page.unroute(isChat)
  await name.press('Enter')
  await button(page, 'A better name').waitFor(patient)
  await field.press('Control+Enter')
  await expect.poll(stored, patient).toContain('Asked in better words')

  // Counted anew, because the edit above can have changed the number of messages.
  const count = (await stored()).length
  const question = page.getByRole('alertdialog').or(page.getByRole('dialog')).last()
  const early = page.getByRole('article').filter({ hasText: 'Message 118' })
  await early.hover()
  // Message 118 has others after it, so regenerating it asks first, unlike for the last message
  // above. Within this loop, `ask` is a button and hides the function of that name.
  for (const ask of [early.getByRole('button', { name: 'Regenerate' }), button(page, 'Clear chat')]) {
    await ask.click()
    await question.getByText('cannot be recovered').waitFor(patient)
    await question.getByRole('button', { name: 'Cancel' }).last().click()
  }
  expect(await stored()).toHaveLength(count)
})

it('uses the text selected in a note as context for the chat', async () => {
  const { page } = await openNewNote(world, 'Selected here', 'tiptap-json')
  for (const [text, format] of [
    ['Words of one', 'tiptap-json'],
    ['Words of another', 'markdown'],
  ] as const) {
    // The first round types into the note that `openNewNote` has opened. The second needs the
    // other editor, so it creates a markdown note on the server, and the open page has to list it
    // without being reloaded.
    if (format === 'markdown') {
      await world.request('/notes', { method: 'POST', body: { title: 'Source', content: '', contentFormat: format } })
      await page.locator('[role=option][data-note-id]', { hasText: 'Source' }).click(patient)
      await page.locator('.cm-content').click()
    }
    await page.keyboard.type(text)
    await page.keyboard.press('Control+A')
    await openChat(page)
    await page.getByText('Selected text', { exact: true }).click()
    const field = page.getByPlaceholder(/Paste/)
    // Control+A has selected the whole note, so the field must hold exactly the typed text.
    // Polling allows for the time until the selection arrives there.
    await expect.poll(() => field.inputValue(), patient).toBe(text)
    await page.getByRole('button', { name: /^View all/ }).click()
  }
})

it('replaces selected code in place, and suggests titles during typing', async () => {
  const { page, note } = await openNewNote(world, 'Plain', 'markdown')
  const text = page.locator('.cm-content')
  await text.fill('Intro\n\nif (a) {\n    b( )\n}')
  await expect.poll(async () => (await world.request<Note>(`/notes/${note.id}`)).content, patient).toContain('b( )')
  // Selects the code from its end: the caret starts behind the last brace, two lines up is the
  // line with `if`, and Shift+Home extends the selection to its beginning. "Intro" and the empty
  // line stay outside.
  for (const key of ['Control+End', 'Shift+ArrowUp', 'Shift+ArrowUp', 'Shift+Home']) await page.keyboard.press(key)
  await button(page, 'AI Assistant').first().click()
  const panel = page.getByRole('dialog', { name: /^AI Writing/ })
  provider.queueAnswers({ pieces: ['if (a) {\n', '    b()\n}'], pause: 50 })
  await panel.getByRole('button', { name: 'Polish' }).click()
  await panel.getByRole('button', { name: 'Replace' }).click(patient)
  // The number of line breaks after "Intro" is left open, but the four spaces of indentation have
  // to be exact, and nothing may follow the last brace.
  await expect.poll(() => text.innerText(), patient).toMatch(/Intro\s+if \(a\) \{\n {4}b\(\)\n\}$/)
  // A single undo has to bring back the old code, so the replacement must count as one step
  // although the answer came in pieces.
  await page.keyboard.press('Control+z')
  await expect.poll(() => text.innerText(), patient).toContain('b( )')

  // The pieces come 400 ms apart, while the 29 characters below take over a second at 40 ms each,
  // so typing and answer overlap. Neither may overwrite the other. The quotation marks around the
  // answer must not end up in the title.
  provider.queueAnswers({ pieces: ['“A ', 'better ', 'name”'], pause: 400 })
  await button(page, 'AI Generate Title').click()
  await text.click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' and this was typed meanwhile', { delay: 40 })
  await page.getByText('AI title applied').waitFor(patient)
  const saved = () => world.request<Note>(`/notes/${note.id}`)
  await expect.poll(async () => (await saved()).content, patient).toContain('and this was typed meanwhile')
  expect((await saved()).title).toBe('A better name')
})

it('changes one word of rich text and keeps everything else', async () => {
  const color = { type: 'textStyle', attrs: { color: '#ef4444' } }
  const cell = (type: string, text: string, attrs = {}) => {
    return { type, attrs, content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] }
  }
  const row = (...content: object[]) => ({ type: 'tableRow', content })
  // Holds what is easily lost when text goes to a model and back: alignment, three marks on a
  // single word, a formula, and a header cell that spans two columns.
  const document = {
    type: 'doc',
    content: [
      {
        type: 'paragraph',
        attrs: { textAlign: 'center' },
        content: [
          { type: 'text', text: 'All we need is ' },
          { type: 'text', text: 'peace', marks: [{ type: 'italic' }, { type: 'underline' }, color] },
          { type: 'mathInline', attrs: { latex: 'x^2' } },
        ],
      },
      {
        type: 'table',
        content: [
          row(cell('tableHeader', 'Wide', { colspan: 2 })),
          row(cell('tableCell', 'a'), cell('tableCell', 'b')),
        ],
      },
      { type: 'paragraph', content: [{ type: 'text', text: 'The end' }] },
    ],
  }
  const service = { name: 'Any', provider: 'custom', apiUrl: provider.url, apiKey: provider.key, model: 'chat-small' }
  const { profile } = await world.request<{ profile: { id: string } }>('/user-preferences/ai-profiles', {
    method: 'POST',
    body: service,
  })
  // Creating a profile isn't enough for this test; it has to be made the active one before the
  // page opens.
  await world.request(`/user-preferences/ai-profiles/${profile.id}/activate`, { method: 'PUT' })
  const content = JSON.stringify(document)
  const body = { title: 'Rich', content, contentText: 'All we need', contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body })
  const page = await world.open()
  await page.locator('[role=option][data-note-id]', { hasText: 'Rich' }).click()
  const panel = page.getByRole('dialog', { name: /^AI Writing/ })
  const openPanel = () => button(page, 'AI Assistant').first().click()
  // Classes are left out of the comparison, since the editor can change them without a change to
  // the note. All other attributes count.
  const html = () => editor(page).evaluate((element) => element.innerHTML.replace(/ class="[^"]*"/g, ''))
  await editor(page).getByText('The end').click()
  await page.keyboard.press('End')
  // The formula must have been drawn before the HTML is kept for comparison, or `before` would
  // lack it.
  await editor(page).locator('.katex').first().waitFor(patient)
  const before = await html()

  await page.keyboard.press('Control+a')
  await openPanel()
  await panel.getByText('[Table]').waitFor()
  // Two answers in a row: an empty one, which the panel has to report, and one for "Ask again".
  // The second is made from the question itself: it takes the text between the first and the last
  // line, which are tags, and changes one word. "<a>\nis peace\n</a>" becomes "is quiet". If the
  // question has another form, the answer is empty and the test fails.
  provider.queueAnswers({ pieces: [] }, (messages) => ({
    pieces: [
      /^<[^>]*>\n([\s\S]*)\n<[^>]*>$/.exec(messages.at(-1)?.content ?? '')?.[1]?.replace('peace', 'quiet') ?? '',
    ],
  }))
  await panel.getByRole('button', { name: 'Polish' }).click()
  await panel.getByText('without a word').waitFor(patient)
  await panel.getByRole('button', { name: 'Ask again' }).click()
  await panel.getByRole('button', { name: 'Replace' }).click(patient)
  await editor(page).getByText('quiet').waitFor(patient)
  // Compares the whole note: apart from the one word, every mark, cell and formula has to be as it
  // was.
  await expect.poll(html, patient).toBe(before.replace('peace', 'quiet'))
  const saved = async () => (await world.request<Note>(`/notes/${note.id}`)).content
  await expect.poll(saved, patient).toContain('quiet')

  // Puts the caret at the end of the first paragraph with nothing selected. The panel then offers
  // the whole note, but continuing may use only what stands before the caret.
  await editor(page).getByText('All we need').click()
  await page.keyboard.press('End')
  await openPanel()
  await panel.getByText('The whole note').waitFor()
  await panel.getByRole('button', { name: 'Continue' }).click()
  await panel.getByText('The text before the caret').waitFor(patient)
  const asked = () => provider.lastMessages().at(-1)?.content
  // Earlier questions contained "peace", so "quiet" proves that the new one has arrived. Without
  // this wait, the check below could pass on an old question.
  await expect.poll(asked, patient).toContain('quiet')
  expect(asked()).not.toContain('The end')
})
