/*
 * Runs the real saving code against a small server in memory, with fake timers, so that each test
 * can place an event at an exact moment of a save. `type` schedules a change, `pass` moves the
 * clock, and `before` delays or refuses requests on their way to `maps`. `changeElsewhere` plays
 * another device, while `leave` and `reload` play closed or crashed windows by renaming records in
 * `localStorage`. Most tests then compare the texts left on the server, where an extra entry means
 * that a copy was made.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { MindMap } from '@/api/records'
import { ApiError } from '@/api/request'
import type { Workspace, WorkspaceRole } from '@/api/routes/accounts'
import { mergeChange } from '@/lib/mergeChange'
import { wait } from '@/lib/wait'
import { pageId } from '@/offline/device/page'
import { closeAllPages, signIn } from '@/offline/testBench'
import { toast } from '@/shell/feedback'
import { type MindMapDocument, parseMindMapData } from './document'
import { mindMapSaving } from './saving'
import { startMindMaps } from './start'
import { countUnsentMindMaps, unsentMindMaps } from './unsentMindMaps'

/*
 * Maps are written as the nodes below the root with their ids: 'a:Beans b:Peas'. The server in memory follows the rules of
 * the real one.
 */

type Change = Parameters<typeof api.updateMindMap>[1]

const maps = new Map<string, MindMap>()
/** Runs before a change and may reject or delay it. */
let before: (change: Change) => unknown = () => undefined
/** Applies the next change, but loses its answer. */
let losesNextAnswer = false
/** The titles received by the server, by their steps. */
const titles = new Set<string>()
/**
 * Not reset between tests, so ids of maps and of earlier windows don't repeat.
 */
let count = 0
let map: MindMap

const refusal = (status: number, code?: string) => new ApiError(String(status), { status, ...(code && { code }) })

/**
 * Spaces separate nodes and a colon ends the id, so a node's text can contain neither.
 */
function write(text: string): MindMapDocument {
  const children = text.split(' ').map((part) => {
    const [id = '', text = ''] = part.split(':')
    return { id, text, children: [] }
  })
  return { root: { id: 'root', text: 'Garden', children } }
}

const read = (data = '') =>
  parseMindMapData(data)
    ?.root.children.map(({ id, text }) => `${id}:${text}`)
    .join(' ')

/**
 * In order of creation: updating a map keeps its place, so a copy comes after its original.
 */
const stored = () => [...maps.values()].map(({ data }) => read(data))

function store(fields: Partial<MindMap>): MindMap {
  const made = { title: 'Garden', version: 1, workspaceId: null, ...fields, id: fields.id ?? `m${++count}` } as MindMap
  maps.set(made.id, made)
  return made
}

function find(id: string): MindMap {
  const found = maps.get(id)
  if (!found) throw refusal(404)
  return found
}

/** The same map, changed on another device. */
function changeElsewhere(text: string): void {
  // The higher version makes the next differing save from here fail with 409.
  store({ ...find(map.id), data: JSON.stringify(write(text)), version: find(map.id).version + 1 })
}

const type = (text: string, title?: string) => mindMapSaving.schedule(map, write(text), title)
/**
 * The async variant lets promises settle between timers, which the chain of requests and retries
 * needs.
 */
const pass = (time = 60_000) => vi.advanceTimersByTimeAsync(time)

/** Treats waiting maps like those of a closed window. */
function leave(): void {
  for (const key of Object.keys(localStorage).filter((name) => name.endsWith(pageId))) {
    localStorage.setItem(key.replace(pageId, `earlier${++count}`), localStorage.getItem(key) ?? '')
    localStorage.removeItem(key)
  }
}

/** Simulates a crash of the window and opens a new one. */
function reload(): void {
  // Copied first, because `discard` also deletes the stored records. They are then put back and
  // renamed by `leave`, since `resume` only takes over records of other windows.
  const kept = Object.entries(localStorage).filter(([key]) => key.endsWith(pageId))
  mindMapSaving.discard(map.id)
  for (const [key, words] of kept) localStorage.setItem(key, words)
  leave()
  mindMapSaving.resume()
}

beforeEach(() => {
  vi.useFakeTimers()
  signIn('u1')
  maps.clear()
  before = () => undefined
  losesNextAnswer = false
  // Reads the map after 50 ms and answers after 100, so a test can act before or after the read.
  vi.spyOn(api, 'getMindMap').mockImplementation(async (id) => {
    await wait(50)
    const found = find(id)
    await wait(50)
    return found
  })
  vi.spyOn(api, 'createMindMap').mockImplementation(async (fields) => {
    await before(fields)
    return store(fields as Partial<MindMap>)
  })
  vi.spyOn(api, 'updateMindMap').mockImplementation(async (id, change, base) => {
    await before(change)
    const found = find(id)
    // Data equal to the stored document is accepted with any version and doesn't raise it.
    const isOther = change.data !== found.data
    if (isOther && change.version !== undefined && change.version !== found.version) throw refusal(409)
    const { titleStep, writer: _, ...fields } = change
    // A title step that was already received is a repetition, so its title is dropped and can't
    // overwrite a newer one.
    if (titleStep && titles.has(titleStep)) delete fields.title
    if (titleStep) titles.add(titleStep)
    const taken = mergeChange({ ...fields, base }, { title: found.title })
    const saved = store({ ...found, ...taken, version: found.version + (isOther ? 1 : 0) })
    // The change is stored by now, so the error below loses only the answer.
    if (!losesNextAnswer) return saved
    losesNextAnswer = false
    throw new TypeError('no network')
  })
  map = store({ data: JSON.stringify(write('a:Beans b:Peas')) })
  // Without this base, the first change would be sent as version 0 and refused with 409.
  mindMapSaving.recordLoadedMap(map)
})

// Also a check for each test: once the server accepts everything again, no change may remain
// unsent.
afterEach(async () => {
  before = () => undefined
  await pass()
  expect(countUnsentMindMaps()).toBe(0)
  vi.useRealTimers()
  vi.restoreAllMocks()
  closeAllPages()
})

it('sends unsent changes of this device at the start', async () => {
  const data = JSON.stringify(write('a:New'))
  unsentMindMaps.save(map.id, { title: 'Plans', workspaceId: null, data, version: 1, base: '' })
  leave()
  mindMapSaving.resume()
  // Resumed changes are sent at once, without the 600 ms that follow typing.
  await pass(0)
  expect(stored()).toEqual(['a:New'])
  // The title was only changed elsewhere.
  expect(maps.get(map.id)?.title).toBe('Garden')
})

it.each<[string, () => Promise<void> | void]>([
  ['its window goes on', () => {}],
  ['the page was loaded anew', reload],
])('what has arrived without an answer is nobody else’s work, though %s', async (_, happens) => {
  // The server then holds 'Beans-and' as version 2 while this side still has version 1. The 409 is
  // recognized by the hash in `sent`; otherwise both sides would seem to have changed node a, and
  // a copy would be made.
  losesNextAnswer = true
  type('a:Beans-and b:Peas')
  await pass(1000)
  type('a:Beans-and-more b:Peas')
  // Longer than the shortest delay of local storing, 150 ms, so that the reload finds the newest
  // text.
  await pass(200)
  happens()
  await pass()
  expect(stored()).toEqual(['a:Beans-and-more b:Peas'])
})

it('recognizes a text that was sent long before the connection was lost', async () => {
  losesNextAnswer = true
  type('a:Beans-0 b:Peas')
  await pass(700)
  before = () => {
    throw new TypeError('no network')
  }
  // Each step lasts longer than the 600 ms before sending, so every text adds a hash. The one of
  // 'Beans-0' must survive them all.
  for (let step = 1; step <= 30; step += 1) {
    type(`a:Beans-${step} b:Peas`)
    await pass(700)
  }
  const room = () => JSON.stringify(localStorage).length
  const needed = room()
  await pass(600_000)
  // Repeated attempts with the same text add no hash, so the stored record stops growing.
  expect(room()).toBe(needed)
  before = () => undefined
  await pass()
  expect(stored()).toEqual(['a:Beans-30 b:Peas'])
})

it('does not repeat a title after a lost answer when it was changed since', async () => {
  losesNextAnswer = true
  type('a:BEANS b:Peas', 'Mine')
  await pass(700)
  store({ ...find(map.id), title: 'Theirs' })
  await pass()
  expect(find(map.id).title).toBe('Theirs')
})

it('merges titles changed in two places, also after a reload', async () => {
  before = () => {
    throw new TypeError('no network')
  }
  // Both attempts fail, so the base stays 'Garden' and only the last title is merged with 'Garden
  // plans'.
  for (const title of ['Kitchen', 'Kitchen garden']) {
    type('a:BEANS b:Peas', title)
    await pass(700)
  }
  reload()
  store({ ...find(map.id), title: 'Garden plans' })
  before = () => undefined
  await pass()
  expect(find(map.id).title).toBe('Kitchen garden plans')
  // The base is now 'Kitchen garden', the title entered here, and not the merged one. Therefore
  // 'plans' counts as the others' addition and stays.
  type('a:BEANS! b:Peas', 'Big kitchen garden')
  await pass()
  expect(find(map.id).title).toBe('Big kitchen garden plans')
  // Typed, and taken back.
  store({ ...find(map.id), title: 'Orchard' })
  type('a:BEANS b:Peas', 'Big kitchen garden')
  await pass()
  expect(find(map.id).title).toBe('Orchard')
})

describe('others have changed the map meanwhile', () => {
  it('merges both changes', async () => {
    changeElsewhere('a:Beans b:PEAS')
    type('a:BEANS b:Peas')
    await pass()
    expect(stored()).toEqual(['a:BEANS b:PEAS'])
  })

  // A confirmed save empties `sent`. The restored text is therefore treated as the work of others
  // and merged, with 'a:BEANS! b:Peas' as the base: they changed a, and this side changed b.
  it('keeps text restored by others although it was once sent from here', async () => {
    before = () => wait(100)
    type('a:BEANS b:Peas')
    await pass(650)
    for (const text of ['a:BEANS! b:Peas', 'a:BEANS! b:PEAS']) {
      type(text)
      await pass(100)
    }
    await pass(0)
    changeElsewhere('a:BEANS b:Peas')
    await pass()
    expect(stored()).toEqual(['a:BEANS b:PEAS'])
  })

  it('saves the local text as a new map when both changed the same node', async () => {
    changeElsewhere('a:theirs b:Peas')
    type('a:mine b:Peas')
    const onSavedAsCopy = vi.fn()
    const stop = mindMapSaving.setListener({ onSavedAsCopy, onStateChange() {}, onSaved() {}, onMerged() {} })
    // Only the request that creates the copy has a title here, so this types while the copy is
    // being made. The newer text must end up in the copy.
    before = ({ title }) => title && type('a:mine,too b:Peas')
    await pass()
    stop()
    expect(stored()).toEqual(['a:theirs b:Peas', 'a:mine,too b:Peas'])
    expect(onSavedAsCopy).toHaveBeenCalledExactlyOnceWith(
      map.id,
      expect.objectContaining({ title: expect.stringMatching(/^Garden \(/) }),
    )
  })
})

it.each<[string, WorkspaceRole | null, string]>([
  ['was deleted', 'editor', 'team'],
  ['was deleted with its workspace', null, 'personal'],
  ['may only be read by its author', 'viewer', 'personal'],
])('unsent changes of a map that %s become another map', async (_, role, place) => {
  vi.spyOn(api, 'getWorkspaces').mockResolvedValue(role ? [{ id: 'team', role } as Workspace] : [])
  startMindMaps()
  map = store({ ...map, workspaceId: 'team' })
  if (role !== 'viewer') maps.delete(map.id)
  // Only updates carry a version, so creating the copy is still allowed.
  before = ({ version }) => {
    if (version && role === 'viewer') throw refusal(403, 'FORBIDDEN')
  }
  type('a:BEANS b:Peas')
  await pass()
  const copy = [...maps.values()].find(({ id }) => id !== map.id) as MindMap
  expect([read(copy.data), copy.workspaceId]).toEqual(['a:BEANS b:Peas', place])
  // The copy doesn't overwrite changes of others either.
  map = copy
  before = () => undefined
  // Works without loading the copy first, because saving it as a new map also recorded it as a
  // merge base.
  changeElsewhere('a:BEANS b:PEAS')
  type('a:BEANS! b:Peas')
  await pass()
  expect(read(find(copy.id).data)).toBe('a:BEANS! b:PEAS')
})

// The save starts at 600 ms and reaches the server at 700. After a conflict the map is requested,
// read at 750 and returned at 800. So the three moments fall into the save, before the read and
// after it.
it.each<[string, number, () => void]>([
  ['a save of it is on its way', 650, () => {}],
  ['the page asks what others have written there', 725, () => changeElsewhere('a:theirs b:Peas')],
  ['the page hears what others have written there', 775, () => changeElsewhere('a:theirs b:Peas')],
])('a map that is deleted here stays away, though %s', async (_, moment, happens) => {
  before = () => wait(100)
  // A record left by another window must go as well, or it would be sent after the deletion and
  // come back as a copy.
  unsentMindMaps.save(map.id, { ...map, data: JSON.stringify(write('a:left b:Peas')), base: map.data })
  leave()
  happens()
  type('a:mine b:Peas')
  await pass(moment)
  maps.delete(map.id)
  mindMapSaving.discard(map.id)
  await pass()
  expect(stored()).toEqual([])
})

it('keeps changes while maps are disabled in the workspace', async () => {
  before = ({ version }) => {
    if (version) throw refusal(403, 'FEATURE_DISABLED')
  }
  type('a:BEANS b:Peas')
  await pass()
  before = () => undefined
  await pass()
  expect(stored()).toEqual(['a:BEANS b:Peas'])
})

// A retry that succeeds while newer text is waiting sets `failures` back to 0 but keeps the entry,
// so the state becomes 'saving' before everything is stored.
it('reports a restored connection during continuous typing', async () => {
  before = () => {
    throw new TypeError('no network')
  }
  type('a:BEANS b:Peas')
  await pass(700)
  expect(mindMapSaving.getSaveState(map.id)).toBe('unsaved')
  before = () => wait(100)
  await pass(1950)
  type('a:BEANS! b:Peas')
  await pass(100)
  expect(mindMapSaving.getSaveState(map.id)).toBe('saving')
})

it('reports a repeatedly rejected map only once', async () => {
  const told = vi.spyOn(toast, 'error')
  before = () => {
    throw refusal(413)
  }
  type('a:BEANS b:Peas')
  await pass()
  // Only the first failure in a row shows a message; later attempts stay silent.
  expect(told).toHaveBeenCalledOnce()
})

it('sends changes of several closed windows, even while the map is being edited', async () => {
  for (const text of ['a:BEANS b:Peas', 'a:Beans b:PEAS']) {
    const { title, workspaceId, data: base, version } = map
    unsentMindMaps.save(map.id, { title, workspaceId, data: JSON.stringify(write(text)), version, base })
    leave()
  }
  // The open entry blocks the records of closed windows at first. Whenever an entry is done,
  // `resume` takes over the next one, whose old version leads to a conflict and a merge.
  type('a:Beans b:Peas c:here')
  mindMapSaving.resume()
  await pass()
  expect(stored()).toEqual(['a:BEANS b:PEAS c:here'])
})

it('never sends changes of one user as another', async () => {
  type('a:BEANS b:Peas')
  // Comes before the change is stored locally, so it exists only in memory, bound to 'u1'. Both
  // sending and storing skip it until that user is back.
  signIn('u2')
  await pass()
  expect(stored()).toEqual(['a:Beans b:Peas'])
  expect(countUnsentMindMaps()).toBe(0)
  signIn('u1')
  mindMapSaving.resume()
  await pass()
  expect(stored()).toEqual(['a:BEANS b:Peas'])
})

it('sends only the newest document, one at a time, after storing it on the device', async () => {
  const sent: [string | undefined, number][] = []
  before = async ({ data }) => {
    // A count of 1 shows that the document was stored on the device before the request began.
    sent.push([read(data), countUnsentMindMaps()])
    await wait(2000)
  }
  type('a:B b:Peas')
  mindMapSaving.flush()
  for (const text of ['a:BE b:Peas', 'a:BEA b:Peas']) {
    type(text)
    await pass(700)
  }
  await pass()
  // 'BE' is missing: its timer fires during the first request and does nothing, and the answer
  // then sends what is newest.
  expect(sent).toEqual([
    ['a:B b:Peas', 1],
    ['a:BEA b:Peas', 1],
  ])
})
