/** Agents that use a login again and again, all at once. They run in a thread of their own, like the load. */
import { Agent } from 'node:http'
import { json } from 'node:stream/consumers'
import { parentPort } from 'node:worker_threads'
import type { AgentUse, AgentUseRequest } from '@orvane-tavra/web-core/records'
import { send } from './send.ts'

export interface AgentLoad {
  port: number
  /** Each with its credential and the first use that it asks for. */
  agents: { credential: string; use: AgentUseRequest }[]
  /** How many uses each agent makes and reports. */
  uses: number
}

export interface AgentTimes {
  /** In milliseconds. */
  total: number
  /** For each agent, which use of its grant each of its uses was. */
  ordinals: number[][]
}

parentPort?.on('message', async ({ port, agents, uses }: AgentLoad) => {
  const agent = new Agent({ keepAlive: true })

  async function makeUses({ credential, use }: AgentLoad['agents'][number]) {
    const headers = { authorization: `Bearer ${credential}`, 'content-type': 'application/json' }
    const post = async (path: string, body: object) =>
      json(await send({ agent, port, method: 'POST', path, headers, body: JSON.stringify(body) }))
    let expectedRevision = use.expectedRevision
    const ordinals: number[] = []
    while (ordinals.length < uses) {
      const made = (await post('/api/agent/v1/use', { ...use, expectedRevision })) as AgentUse
      await post(`/api/agent/v1/use/${made.handle}/result`, { version: 1, status: 'succeeded' })
      expectedRevision = made.grant.revision
      ordinals.push(made.useOrdinal)
    }
    return ordinals
  }

  const startedAt = performance.now()
  const ordinals = await Promise.all(agents.map(makeUses))
  const total = performance.now() - startedAt
  agent.destroy()
  parentPort?.postMessage({ total, ordinals } satisfies AgentTimes)
})
