/** What an agent asks over the pipe of Agent Shield, and what it is answered. Who asks never stands in a request. */
import type { TavraBridgeMethod } from '@orvane-tavra/tavra-mcp/bridge'
import { NATIVE_IPC_VERSION } from './native-ipc-frame.ts'

export interface AgentRequest {
  version: typeof NATIVE_IPC_VERSION
  /** Spent by its first use: no request is ever carried out twice. */
  requestId: string
  method: TavraBridgeMethod
  params: object
}

/** A refusal gives no reason. */
export type AgentReply = { version: typeof NATIVE_IPC_VERSION; requestId: string } & (
  | { ok: true; result: unknown }
  | { ok: false; error: 'denied' }
)

export function isRequestId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-zA-Z0-9._:-]{1,128}$/.test(value)
}

export function denied(requestId: string): AgentReply {
  return { version: NATIVE_IPC_VERSION, requestId, ok: false, error: 'denied' }
}
