import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

/*
 * Simulates a user in a separate process, since the attacking test is too busy to measure response times.
 *   node --import tsx server/tests/testWaits.ts <address> <the server's process> <name> <password>
 */

export interface Wait {
  /** The time of the request. */
  at: number
  status: number
  isSave: boolean
  /** Milliseconds. */
  wait: number
  /** CPU time of the server's main thread during the request, to tell a busy server from a busy machine. */
  work: number
  /** The same for the busiest of its other threads, which check passwords. */
  workBeside: number
  /** Memory of the server in bytes. */
  memory: number
}

const [url = '', pid = '', username, password] = process.argv.slice(2)

async function signIn(): Promise<{ status: number; token: string }> {
  const headers = { 'Content-Type': 'application/json' }
  const body = JSON.stringify({ username, password })
  const answer = await fetch(`${url}/api/auth/login`, { method: 'POST', headers, body })
  return { status: answer.status, ...((await answer.json()) as { token: string }) }
}

async function loadFolders(token: string): Promise<number> {
  const answer = await fetch(`${url}/api/notebooks`, { headers: { Authorization: `Bearer ${token}` } })
  await answer.text()
  return answer.status
}

const text = 'All work and no play. '.repeat(4500)

async function saveLongText(token: string): Promise<number> {
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
  const body = JSON.stringify({ title: 'x', content: text, contentFormat: 'markdown' })
  const answer = await fetch(`${url}/api/notes`, { method: 'POST', headers, body })
  await answer.text()
  return answer.status
}

/** CPU time of each thread of the server in milliseconds. */
function readCpuTimes(): Map<string, number> {
  return new Map(readdirSync(`/proc/${pid}/task`).map((thread) => [thread, cpuTimeOf(thread)]))
}

function cpuTimeOf(thread: string): number {
  try {
    return Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8').split(' ')[0]) / 1e6
  } catch {
    return 0 // the thread has just ended
  }
}

function memoryOfServer(): number {
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) * 1024
}

let { token } = await signIn()
for (let round = 0; ; round += 1) {
  const at = Date.now()
  const before = readCpuTimes()
  const begun = performance.now()
  let status: number
  const isSave = round % 5 === 2
  if (round % 20 === 1) ({ status, token } = await signIn())
  else if (isSave) status = await saveLongText(token)
  else status = await loadFolders(token)
  const wait = Math.round(performance.now() - begun)
  const workByThread = new Map([...readCpuTimes()].map(([id, work]) => [id, Math.round(work - (before.get(id) ?? 0))]))
  const work = workByThread.get(pid) ?? 0
  workByThread.delete(pid)
  const workBeside = Math.max(...workByThread.values())
  const line: Wait = { at, status, isSave, wait, work, workBeside, memory: memoryOfServer() }
  console.log(JSON.stringify(line))
  await sleep(50)
}
