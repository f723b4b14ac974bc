/** A gateway in a process of its own, whose app makes four calls at a time until the process is killed. */
import { join } from 'node:path'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { createGatewayAuditLedger } from '../audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../budget/budget-ledger.ts'
import { createKeyGateway } from '../key-gateway.ts'
import { aLendingVault } from './a-lending-vault.ts'
import { upstreamTo } from './a-provider.ts'

const [folder = '', url = ''] = process.argv.slice(2)
/**
 * Each ledger has a file of its own, `budget.json` or `audit.json`, which stays in the folder
 * after the kill.
 */
const storeOf = (name: string) => ({ transact: createDurableRowsStore({ file: join(folder, `${name}.json`) }) })
const gateway = createKeyGateway({
  vault: aLendingVault(),
  budgetLedger: createAsyncGatewayBudgetLedger(storeOf('budget')),
  auditLedger: createGatewayAuditLedger(storeOf('audit')),
  upstream: upstreamTo({ url }),
})
const origin = await gateway.listen()
const access = { app: 'codex', providers: ['openai'], itemId: 'item-1', dailyRequests: 1000 } as const
const { token } = await gateway.register({ ...access, expiresAt: Date.now() + 60_000 })
const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }

async function keepCalling() {
  for (;;) {
    const answer = await fetch(`${origin}/openai/chat/completions`, {
      method: 'POST',
      headers,
      body: '{"model":"gpt-5"}',
    })
    // Written as soon as the status is known and before the body is read, so a kill that follows
    // this line can hit a call in the middle of its answer.
    process.stdout.write(`${answer.status}\n`)
    await answer.text()
  }
}
// No loop ever returns, so this waits for the kill, or fails as soon as one call can't be made.
await Promise.all(Array.from({ length: 4 }, keepCalling))
