/** Writes `mcp.json` and the agents' bearer files. */
import { randomBytes } from 'node:crypto'
import { MCP_CLIENT_NAME } from '@orvane-tavra/local-agents/agent-ids'
import { bearerFilePath, bearerToken } from '@orvane-tavra/local-agents/bearer-files'
import { atomicWritePrivate, readPrivateFile, writePrivateBackup } from '@orvane-tavra/local-agents/private-files'
import type { PreviousClient, PreviousInstallation } from './previous-installation.ts'

interface NewConfig {
  extensionIds: readonly string[]
  port: number
  clientIds: readonly string[]
  /** The agent that gets this display name now. The others keep theirs. */
  named?: { clientId: string; name: string }
}

export async function writeConfig(
  configPath: string,
  { extensionIds, port, clientIds, named }: NewConfig,
  previous: PreviousInstallation,
): Promise<void> {
  const tokens = await tokensOf(clientIds, previous)
  const clients: Record<string, { authorizationFile: string; name?: string }> = {}
  for (const [clientId, token] of tokens) {
    const authorizationFile = bearerFilePath(configPath, clientId)
    await atomicWritePrivate(authorizationFile, `Bearer ${token}\n`)
    const name = named?.clientId === clientId ? named.name : previousName(previous.clients.get(clientId))
    clients[clientId] = { authorizationFile, ...(name === undefined ? {} : { name }) }
  }

  const text = `${JSON.stringify({ extensionIds, port, clients }, null, 2)}\n`
  if (text === previous.text) return
  if (previous.text !== null) await writePrivateBackup(configPath, previous.text)
  await atomicWritePrivate(configPath, text)
}

/**
 * Returns each agent's token. AI apps that hold one go on working with it, so it changes only where the host or the agent
 * would refuse it, and where an earlier agent has the same: the host tells agents apart by their tokens.
 */
async function tokensOf(clientIds: readonly string[], { clients }: PreviousInstallation): Promise<Map<string, string>> {
  const tokens = new Map<string, string>()
  const taken = new Set<string>()
  for (const clientId of clientIds) {
    const kept = await previousToken(clients.get(clientId))
    const token = kept === null || taken.has(kept) ? randomBytes(32).toString('hex') : kept
    tokens.set(clientId, token)
    taken.add(token)
  }
  return tokens
}

async function previousToken({ authorizationFile, token }: PreviousClient = {}): Promise<string | null> {
  const inFile = typeof authorizationFile === 'string' ? await tokenInFile(authorizationFile) : null
  return inFile ?? (typeof token === 'string' ? bearerToken(`Bearer ${token}`) : null)
}

/** A file that others may read counts too: it is written again, for its owner alone. */
async function tokenInFile(path: string): Promise<string | null> {
  try {
    return bearerToken((await readPrivateFile(path, 'utf8')).trim())
  } catch {
    return null
  }
}

function previousName({ name }: PreviousClient = {}): string | undefined {
  return typeof name === 'string' && MCP_CLIENT_NAME.test(name) ? name : undefined
}
