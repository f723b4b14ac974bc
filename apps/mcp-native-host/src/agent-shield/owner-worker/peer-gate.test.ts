/*
 * Checks both halves of the gate: what it accepts when it is made, and whom it lets through
 * afterwards. A gate is made from a map of containers to agents and the account of the owner, and
 * throws at once if either is unusable. For each peer it then compares account, container and
 * agent id with that, and gives back the agent's id or rejects.
 */
import { expect, it } from 'vitest'
import { createIsolatedPeerGate } from './peer-gate.ts'

const OWNER = 'S-1-5-21-1-2-3-1001'
const CODEX = 'S-1-15-2-1-2-3-4-5-6-7'
/**
 * The longer form with 11 numbers, the last of them the highest that 32 bits can hold.
 */
const CLAUDE = 'S-1-15-2-1-2-3-4-5-6-7-8-9-10-4294967295'

/** The peers of these tests are what Windows says of them. */
const aGate = (agents: [string, string][], expectedOwnerSid = OWNER) =>
  createIsolatedPeerGate({
    attestPeer: (peer: object) => peer,
    agentByAppContainerSid: new Map(agents),
    expectedOwnerSid,
  })

const gate = aGate([
  [CODEX, 'codex'],
  [CLAUDE, 'claude'],
])
const codex = { appContainerSid: CODEX, ownerSid: OWNER, agentId: 'codex' }

it('knows an agent by its container, in whatever letters Windows writes it', async () => {
  expect(await gate.identityFor(codex)).toEqual({ agentId: 'codex' })
  // Only the S at the front changes. The gate compares everything in small letters.
  const inSmallLetters = { ownerSid: OWNER.toLowerCase(), appContainerSid: CLAUDE.toLowerCase(), agentId: 'claude' }
  expect(await gate.identityFor(inSmallLetters)).toEqual({ agentId: 'claude' })
})

// The two messages show how far a peer got. Adding a 1 to the container of codex turns its last
// number into 71: well formed, and so refused only when it is looked up.
it.each<[string, object, string]>([
  ['another account', { ownerSid: `${OWNER}2` }, 'attestation failed'],
  ['an app in no container', { appContainerSid: OWNER }, 'attestation failed'],
  ['all apps in containers', { appContainerSid: 'S-1-15-2-1' }, 'attestation failed'],
  ['nobody', { appContainerSid: undefined }, 'attestation failed'],
  ['a container that isn’t registered', { appContainerSid: `${CODEX}1` }, 'not registered'],
  ['a container under another agent’s id', { agentId: 'claude' }, 'not registered'],
])('lets %s in under no name', async (_who, attested, refusal) => {
  await expect(gate.identityFor({ ...codex, ...attested })).rejects.toThrow(refusal)
})

// The number 4294967296 is one above the limit. It passes the pattern, and only the check of each
// number stops it.
it.each<[string, [string, string][], string?]>([
  ['no agents', []],
  ['no owner', [[CODEX, 'codex']], 'S-1-5-18'],
  [
    'an agent twice',
    [
      [CODEX, 'codex'],
      [CLAUDE, 'codex'],
    ],
  ],
  [
    'a container twice',
    [
      [CODEX, 'codex'],
      [CODEX.toLowerCase(), 'claude'],
    ],
  ],
  ['an agent without a valid id', [[CODEX, 'co']]],
  ['a container with 8 numbers', [[`${CODEX}-8`, 'codex']]],
  ['a container with a number that is too high', [[CODEX.replace(/7$/, '4294967296'), 'codex']]],
])('isn’t made for %s', (_what, agents, owner) => {
  expect(() => aGate(agents, owner)).toThrow(/required|invalid or duplicate/)
})
