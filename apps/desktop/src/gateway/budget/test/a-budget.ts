/*
 * Builds a budget ledger over a real file in a folder made for it, so that tests can seed rows and
 * read back what was stored.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { aFolder } from '../../../../../../packages/local-agents/test/a-folder.ts'
import { type BudgetLedgerOptions, createAsyncGatewayBudgetLedger } from '../budget-ledger.ts'

export const ADA = { ownerId: 'ada', app: 'codex' } as const
export const [MONDAY, TUESDAY, WEDNESDAY] = ['2026-03-02', '2026-03-03', '2026-03-04'] as const

interface ABudgetOptions extends Partial<BudgetLedgerOptions> {
  /** What the file holds before. */
  rows?: readonly unknown[]
}

/** A ledger on a file of its own. */
export async function aBudget({ rows, ...options }: ABudgetOptions = {}) {
  const file = join(await aFolder(), 'shield-budget.json')
  // Written past the ledger as plain JSON, so a test can start from rows of any shape.
  if (rows) await writeFile(file, JSON.stringify(rows))
  const transact = createDurableRowsStore({ file })
  // `options` come last, so a `transact` among them replaces the one on this file.
  const ledger = createAsyncGatewayBudgetLedger({ transact, ...options })
  return { ledger, file, transact, stored: async () => JSON.parse(await readFile(file, 'utf8')) }
}
