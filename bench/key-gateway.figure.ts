/*
 * Measures what the key gateway adds to an AI app's call: its time against a direct call and one
 * durable write, the longest stretch for which it holds up the thread, and the memory that a very
 * long answer takes. `aBusyGateway` fills the ledgers on disk, starts a provider in a worker
 * thread and registers one app, whose token goes with each call. Gateway and caller share this
 * process, so the last two figures include the caller's part. After a call the ledgers may still
 * be writing, so `rest` has to run before the next timing and before closing.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { createGatewayAuditLedger } from '../apps/desktop/src/gateway/audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../apps/desktop/src/gateway/budget/budget-ledger.ts'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import { aLendingVault } from '../apps/desktop/src/gateway/test/a-lending-vault.ts'
import { createDurableRowsStore } from '../packages/durable-rows/src/index.ts'
import { type Figure, longestTaskDuring, ratio } from './compare.ts'

/**
 * Both the most that a ledger may hold and the size of the write in the floor, so the two sides of
 * the ratio write files of a similar order.
 */
const LEDGER_BYTES = 2 ** 18
const today = new Date().toISOString().slice(0, 10)

/** A day on which other apps have filled the budget, and calls the record. */
function fullRecords() {
  // An operation has 47 characters, or 50 bytes with quotes and comma. Three apps with 1,000 each
  // make about 150,000 bytes, which stays below the 262,144 that a ledger may hold.
  const budget = ['cline', 'codex', 'opencode'].map((app) => {
    const operations = Array.from({ length: 1000 }, () => `${today}:${randomUUID()}`).sort()
    return { ownerId: 'grace', app, day: today, count: 1000, limit: 5000, policyRevision: 1, operations }
  })
  const audit = Array.from({ length: 1000 }, (_, n) => ({
    ownerId: 'grace',
    app: 'codex',
    id: randomUUID(),
    provider: 'openai',
    status: 200,
    time: new Date(n).toISOString(),
    model: null,
    tokens: 18,
    cost: null,
  }))
  return { budget, audit }
}

/** An app that is connected to a gateway with full records, in front of a provider that answers within 5 ms. */
async function aBusyGateway() {
  const provider = new Worker(new URL('./provider.worker.ts', import.meta.url))
  const [port] = await once(provider, 'message')
  const providerUrl = `http://127.0.0.1:${port}`
  const folder = mkdtempSync(join(tmpdir(), 'bench-gateway-'))
  const records = fullRecords()
  // The rows are written before the store is created, so it starts from a full file.
  function ledgerOf(name: keyof typeof records) {
    const file = join(folder, `${name}.json`)
    writeFileSync(file, JSON.stringify(records[name]))
    return { transact: createDurableRowsStore({ file }), maxBytes: LEDGER_BYTES }
  }
  const budgetLedger = createAsyncGatewayBudgetLedger(ledgerOf('budget'))
  const auditLedger = createGatewayAuditLedger(ledgerOf('audit'))
  const gateway = createKeyGateway({
    vault: aLendingVault(),
    budgetLedger,
    auditLedger,
    // Keeps the path and swaps the provider's host for the local worker, so no call leaves the
    // machine.
    upstream: (url, request) => fetch(`${providerUrl}${new URL(url).pathname}`, request),
  })
  const origin = await gateway.listen()
  const policy = { app: 'codex', providers: ['openai', 'anthropic'], itemId: 'item', dailySpendCents: 100_000 } as const
  const { token } = await gateway.register({ ...policy, expiresAt: Date.now() + 10 ** 9 })
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }

  // Counts the chunks and lets them go, so that a long answer doesn't pile up on the caller's
  // side. A refusal throws, as it would otherwise pass for a quick call.
  async function send(url: string, body: string) {
    const answer = await fetch(url, { method: 'POST', headers, body })
    if (!answer.ok) throw new Error(await answer.text())
    let length = 0
    for await (const chunk of answer.body!) length += chunk.length
    return length
  }

  async function writeDurably() {
    const draft = join(folder, 'draft')
    await using file = await open(draft, 'w')
    await file.writeFile(Buffer.alloc(LEDGER_BYTES))
    await file.sync()
    await rename(draft, join(folder, 'written'))
    // Otherwise a power cut could take the new name back.
    await using entries = await open(folder, 'r')
    await entries.sync()
  }

  /** Waits until the last call is charged and recorded, which its app doesn't wait for. */
  async function rest() {
    // Waits once before it looks at the counters, so that work which starts just after an answer
    // can show up in them.
    do await wait(20)
    while (budgetLedger.pending > 0 || auditLedger.pending > 0)
  }

  async function close() {
    // The ledgers have to be done before their folder is removed.
    await rest()
    await gateway.close()
    await provider.terminate()
    rmSync(folder, { recursive: true })
  }
  return {
    // `call` goes through the gateway and `send` takes a full address. Both use the same code and
    // headers, so the ratio shows the gateway's share.
    call: (path: string, body: string) => send(`${origin}${path}`, body),
    send,
    providerUrl,
    writeDurably,
    rest,
    close,
  }
}

async function measureWith<Value>(measure: (gateway: Awaited<ReturnType<typeof aBusyGateway>>) => Promise<Value>) {
  const gateway = await aBusyGateway()
  return measure(gateway).finally(gateway.close)
}

const MESSAGES = '/anthropic/messages'
const question = { model: 'claude-haiku-4-5', max_tokens: 100 }
const short = JSON.stringify({ ...question, messages: [{ role: 'user', content: 'Who are you?' }] })
/** The words of a long day's work. */
const words = Array.from({ length: 3500 }, (_, n) => ({ role: 'user', content: `${n} `.repeat(50) }))
/**
 * About 920,000 bytes: the texts come to 819,500 characters, and the JSON around each message adds
 * 29.
 */
const long = JSON.stringify({ ...question, messages: words })

/** Returns how many megabytes are in use at most while an answer of 300 MB passes through. */
async function memoryOfLongAnswer({ call }: Awaited<ReturnType<typeof aBusyGateway>>): Promise<number> {
  // What the first call leaves in memory for good then belongs to the starting value and not to
  // the answer.
  await call(MESSAGES, short)
  const before = memoryInUse()
  let most = 0
  // Looks every 50 ms, so a shorter peak can go unnoticed.
  const timer = setInterval(() => {
    most = Math.max(most, memoryInUse() - before)
  }, 50)
  await call('/openai/responses', JSON.stringify({ model: 'gpt-5', max_output_tokens: 100, stream: true }))
  clearInterval(timer)
  return most / 2 ** 20
}

/**
 * Collects garbage first where Node exposes `gc`; without it, garbage counts as memory in use.
 * Buffers live outside the heap, which is why `external` is added.
 */
function memoryInUse(): number {
  globalThis.gc?.()
  const { heapUsed, external } = process.memoryUsage()
  return heapUsed + external
}

export const figures: Figure[] = [
  {
    name: "key gateway: an AI app's call, to calling the provider, which takes 5 ms, and writing once",
    limit: 1.6,
    // The floor writes first and then calls the provider, one after the other. If that takes 10 ms
    // and the gateway's call 15 ms, the ratio is 1.5, just within the limit.
    measure: () =>
      measureWith(({ call, send, providerUrl, writeDurably, rest }) =>
        ratio(
          () => call(MESSAGES, short),
          () => writeDurably().then(() => send(`${providerUrl}${MESSAGES}`, short)),
          { rest },
        ),
      ),
  },
  {
    name: 'key gateway: milliseconds for which a call of a megabyte holds up the main process at a stretch',
    limit: 50,
    // The short call goes first, so that work done just once isn't taken for the cost of a long
    // body.
    measure: () =>
      measureWith(({ call }) => call(MESSAGES, short).then(() => longestTaskDuring(() => call(MESSAGES, long)))),
  },
  {
    name: 'key gateway: megabytes that an answer of 300 MB takes',
    limit: 100,
    measure: () => measureWith(memoryOfLongAnswer),
  },
]
