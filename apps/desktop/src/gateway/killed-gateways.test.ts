/*
 * Kills a process that calls a provider through a gateway, six times over the same folder, and
 * reads the budget file afresh after each kill. The stored count must cover every request that the
 * provider has received, so counting has to be durable before sending.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { expect, it, onTestFinished } from 'vitest'
import { aProcess } from '../../../../packages/durable-rows/test/a-process.ts'
import { aFolder } from '../../../../packages/local-agents/test/a-folder.ts'
import { createAsyncGatewayBudgetLedger } from './budget/budget-ledger.ts'
import { aProvider } from './test/a-provider.ts'

const SCRIPT = join(import.meta.dirname, 'test/call-until-killed.ts')

it('lets no call reach a provider uncounted, whenever the app is killed, and goes on from there', async () => {
  const folder = await aFolder()
  const provider = await aProvider()
  onTestFinished(provider.stop)
  const today = new Date().toISOString().slice(0, 10)
  let counted = 0
  for (let n = 0; n < 6; n++) {
    const gateway = aProcess(SCRIPT, folder, provider.url)
    await expect.poll(() => gateway.lines().length, { interval: 1 }).toBeGreaterThan(0)
    await wait(Math.random() * 50)
    await gateway.kill()
    expect(new Set(gateway.lines())).toEqual(new Set(['200']))

    const budget = createAsyncGatewayBudgetLedger({
      transact: createDurableRowsStore({ file: join(folder, 'budget.json') }),
    })
    await budget.ready
    const used = budget.used('ada', 'codex', today)
    expect(used).toBeGreaterThan(counted)
    // A kill between counting and sending leaves a call counted that never arrived, so the count
    // may exceed the requests but must not fall below them.
    expect(used).toBeGreaterThanOrEqual(provider.requests.length)
    counted = used
  }
})
