import { createPrivateKey } from 'node:crypto'
import { writeSync } from 'node:fs'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { createReceiptSigner } from '../../evidence/receipts/receipt-signer.ts'
import { AgentUses } from '../agent-uses.ts'
import { aUseOf } from './ada-with-agents.ts'

/** Written to by its number: once `process.stdout` has been used, a write to a full pipe fails instead of waiting. */
const STDOUT = 1

/**
 * Uses Ada's grants in turn as fast as it can, and prints the digest of each handle that it got. Every fourth use has no
 * result, and before it stands one that is refused. Ends when it is killed.
 */
const [path = '', privateKey = '', credential = ''] = process.argv.slice(2)
const store = new CiphertextStore(path)
const credentials = new AgentCredentials(store.db)
const signer = createReceiptSigner({ privateKey: createPrivateKey(privateKey), keyId: 'key-1' })
const uses = new AgentUses({
  store,
  credentials,
  signer,
  requireAgentShieldApproval: false,
  approvalCategories: false,
})
const agent = credentials.identify(credential)
const principal: AgentPrincipal = { kind: 'agent', userId: agent.accountId, ...agent, session: null }
const destination = { type: 'host', value: 'api.example.com' }
const grantIds = store.listAgentGrants('ada').map(({ id }) => id)

for (let count = 1; ; count++) {
  const grant = store.getAgentGrant('ada', grantIds[count % grantIds.length]!)!
  const { handle } = uses.use(principal, aUseOf(grant, { destination }))
  writeSync(STDOUT, `${sha256Hex(handle)}\n`)
  if (count % 4 > 0) {
    uses.result(agent, handle, { version: 1, status: 'succeeded' })
    continue
  }
  try {
    uses.use(principal, aUseOf(grant))
  } catch {
    // Without a destination it is refused, which leaves a receipt.
  }
}
