import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/client'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { expect, onTestFinished } from 'vitest'
import { createFrameReader, encodeFrame } from '../../../packages/local-agents/src/native-messaging/frames.ts'

export const HOST = join(import.meta.dirname, 'played-shield-host.ts')
const ADAPTER = join(import.meta.dirname, '../bin/shield-mcp-agent.ts')
export const PIPE_NAME = 'OrvaneTavra.Played'

type Message = Record<string, unknown>

/** Starts the played host for the agents in this folder, and stands in for the browser and its extension. */
export async function aShieldHost(folder: string, agentIds: string[], ...options: string[]) {
  const host = spawn(process.execPath, [HOST, folder, ...options])
  onTestFinished(() => void host.kill('SIGKILL'))
  host.stdin.on('error', () => {})
  const ended = once(host, 'close')
  const received: Message[] = []
  const messagesIn = createFrameReader()
  host.stdout.on('data', (chunk) => {
    for (const message of messagesIn(chunk)) received.push(message as Message)
  })
  let log = ''
  host.stderr.on('data', (chunk) => {
    log += chunk
  })
  const says = (message: object) => host.stdin.write(encodeFrame({ version: 1, ...message }))
  async function receives() {
    await expect.poll(() => received, { message: 'what the extension gets' }).not.toEqual([])
    return received.shift()!
  }
  says({ kind: 'orvane-tavra-mcp-extension-ready', allowedAgentIds: agentIds })
  await receives()
  says({ kind: 'orvane-tavra-mcp-hello', agentIds, unlocked: true })

  /** Waits for a request, and says what came of it. */
  async function answers(result: object) {
    const request = await receives()
    says({ kind: 'orvane-tavra-mcp-response', id: request.id, ok: true, result })
    return request
  }
  return { host, ended, received, receives, answers, workerPid: () => Number(/worker (\d+)/.exec(log)?.[1]) }
}

/** Starts an AI app's adapter in its container, as the real host does: with the pipe's name and nothing else. */
export function inContainer(folder: string, agentId: string, adapter = ADAPTER) {
  const args = ['-i', `ORVANE_TAVRA_SHIELD_PIPE=${PIPE_NAME}`, process.execPath, adapter]
  return { command: '/usr/bin/env', args, cwd: join(folder, agentId) }
}

/** Connects the official client, as the AI app that the container is for. */
export async function aShieldedApp(folder: string, agentId: string, adapter?: string) {
  const client = new Client({ name: 'an-ai-app', version: '1.0.0' })
  const transport = new StdioClientTransport(inContainer(folder, agentId, adapter))
  await client.connect(transport)
  onTestFinished(() => client.close())
  const call = async (name: string, args: Record<string, unknown> = {}) => {
    const { content, structuredContent } = await client.callTool({ name, arguments: args })
    return structuredContent ?? (content as { text: string }[])[0]!.text
  }
  return { client, call, pid: transport.pid! }
}
