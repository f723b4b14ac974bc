/** Reserves calls of an app one after the other until the process is killed, and prints each once it is answered. */
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { createAsyncGatewayBudgetLedger } from '../budget-ledger.ts'

const [file = '', name = ''] = process.argv.slice(2)
const ledger = createAsyncGatewayBudgetLedger({ transact: createDurableRowsStore({ file }) })
const day = '2026-03-02'
for (let n = 1; ; n++) {
  const operationId = `${day}:${name}-${n}`
  const call = { ownerId: 'ada', app: 'codex', day, operationId, expectedRevision: 1, amountNanos: 1 } as const
  const result = await ledger.reserve(call)
  if (!result.ok) throw new Error(result.reason)
  process.stdout.write(`${operationId}\n`)
}
