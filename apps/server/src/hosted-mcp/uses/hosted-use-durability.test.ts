/*
 * Kills a process that is busy with hosted uses, then opens its database and checks that no step
 * was left half made. After that it goes on with the newest operation as the agent, the owner and
 * the browser would, and expects the use to end as if nothing had happened. Each round has a
 * database of its own, so that the kill can hit another moment.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { aClock } from '../../../test/clock.ts'
import { AgentCredentials } from '../../agents/access/credentials/agent-credentials.ts'
import { AgentUses } from '../../agents/uses/agent-uses.ts'
import { startStorm } from '../../agents/uses/test/start-storm.ts'
import { query } from '../../database/query.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { OperationRow } from './operations.ts'
import { hostedUsesOf } from './test/ada-with-connections.ts'

const STORM = join(import.meta.dirname, 'test/hosted-use-storm.ts')

/** Each of these finds what a half made step would leave. */
const HALVES = {
  'operations about which the owner was not asked': `
    SELECT operation_id FROM remote_mcp_operations WHERE approval_id IS NULL`,
  'requests to the owner without an operation': `
    SELECT id FROM vault_agent_approvals WHERE id NOT IN (SELECT approval_id FROM remote_mcp_operations)`,
  'uses without an operation, which the agent could never follow': `
    SELECT handle_hash FROM v1_agent_uses
    WHERE handle_hash NOT IN (SELECT use_handle_hash FROM remote_mcp_operations WHERE use_handle_hash NOT NULL)`,
  'open uses that no browser can fill in, and fills without an open use': `
    SELECT handle_hash FROM v1_agent_uses FULL JOIN remote_mcp_relays ON handle_hash = use_handle_hash
    WHERE (result_status IS NULL) <> (use_handle_hash NOT NULL)`,
  'approvals that were consumed for nothing': `
    SELECT id FROM vault_agent_approvals
    WHERE (status = 'consumed') <> (id IN (SELECT approval_id FROM v1_agent_uses))`,
}

it('a server that is killed between a use and its answer loses neither, and the agent just calls again', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'hosted-uses-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  for (let round = 1; round <= 6; round++) {
    const path = join(directory, `vault-${round}.sqlite`)
    const storm = await startStorm(STORM, path)
    await storm.kill()
    // The first line that the process answered holds the principal of the agent, which the calls
    // below need.
    const agent = JSON.parse(storm.answered()[0]!)

    const store = new CiphertextStore(path)
    // Each query must find no row. Its description goes along as the message, so a failure names
    // the half that was left.
    for (const [about, sql] of Object.entries(HALVES)) expect(query(store.db, sql).all(), about).toEqual([])

    const newest = 'SELECT * FROM remote_mcp_operations ORDER BY created_at DESC LIMIT 1'
    const { operation_id: operationHandle, approval_id, created_at } = query<OperationRow>(store.db, newest).get()!
    // The clock starts when the newest operation was created, so its ten minutes have not run out.
    const clock = aClock(created_at)
    const credentials = new AgentCredentials(store.db, clock)
    const uses = new AgentUses({ store, credentials, now: clock.now })
    const ada = hostedUsesOf({ store, credentials, clock, uses })
    // The kill may have come before or after the owner's answer, so only an approval that is still
    // pending is decided.
    if (store.getAgentApproval('ada', approval_id!)?.status === 'pending') ada.decide(approval_id!)
    // What a browser had taken on when the server died stays with that browser, which nobody plays here.
    const isTaken = query(store.db, 'SELECT 1 FROM remote_mcp_relays WHERE relay_hash NOT NULL').get() !== undefined
    // This call brings an approved use to the browser, if the killed process hadn't got that far.
    await ada.call(agent, { operationHandle })
    ada.fillAll()
    const status = isTaken ? 'awaiting_approval' : 'succeeded'
    // A fill that was taken before the kill isn't handed out again, so its use goes on waiting.
    // Any other has been filled in just now.
    expect(await ada.call(agent, { operationHandle })).toMatchObject({ status })
    store.close()
  }
})
