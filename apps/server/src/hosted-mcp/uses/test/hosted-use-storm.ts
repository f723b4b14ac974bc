import { writeSync } from 'node:fs'
import { adaWithConnections } from './ada-with-connections.ts'

/** Written to by its number: once `process.stdout` has been used, a write to a full pipe fails instead of waiting. */
const STDOUT = 1

/**
 * Makes a vault in a new file, and uses a login there as fast as it can: one use after the other is asked for, approved,
 * reserved and filled in. Prints the agent, and then what the agent was answered. Ends when it is killed.
 */
const ada = adaWithConnections({ path: process.argv[2] })
const agent = ada.aConnection()
const { grantId } = ada.giveAccess(agent, { maxUses: 100_000 })
ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 10_000 })
const tell = (answer: unknown) => writeSync(STDOUT, `${JSON.stringify(answer)}\n`)

tell(agent)
for (;;) {
  ada.clock.advance(20_000)
  const { operationHandle, approvalId } = await ada.begin(agent, { grantId })
  tell({ operationHandle, approvalId })
  ada.decide(approvalId)
  tell(await ada.call(agent, { operationHandle }))
  ada.fillAll()
  tell(await ada.call(agent, { operationHandle }))
}
