/** Answers an agent's tool calls by asking the owner's browser, through the pipe of Agent Shield. */
import { randomUUID } from 'node:crypto'
import { createTurns } from '@orvane-tavra/durable-rows'
import {
  assertTavraBridgeParams,
  sanitizeTavraBridgeResult,
  type TavraBridgeMethod,
  type TavraBridgeResults,
} from '@orvane-tavra/tavra-mcp/bridge'
import type { AgentReply } from '../agent-requests.ts'
import { encodeNativeIpcFrame, type FrameBody, NATIVE_IPC_VERSION } from '../native-ipc-frame.ts'
import { deniedUse, ShieldAdapterError } from './shield-adapter-error.ts'
import { askShield, LostAnswer, type ShieldPipe } from './shield-pipe.ts'

export type ShieldPipeService = ReturnType<typeof createShieldPipeService>

export function createShieldPipeService(pipe: ShieldPipe) {
  /** Whether a login may have been used without the agent knowing. */
  let hasLostUse = false
  const inTurn = createTurns()

  /** Makes one call after the other: the pipe takes no second connection. One that is given up before its turn isn't made. */
  function call<Method extends TavraBridgeMethod>(
    method: Method,
    args: object,
    isGivenUp = () => false,
  ): Promise<TavraBridgeResults[Method]> {
    return inTurn(async () => {
      if (isGivenUp()) throw new Error('given up')
      const answer = await callNow(method, args)
      // The agent never reads an answer that it has given up.
      if (method === 'useCredential') hasLostUse ||= isGivenUp()
      if (method === 'recentActivity') hasLostUse &&= isGivenUp()
      return answer
    })
  }

  async function callNow<Method extends TavraBridgeMethod>(method: Method, args: object) {
    const params = checkedParams(method, args)
    const isUse = method === 'useCredential'
    if (isUse && hasLostUse) throw new ShieldAdapterError('USE_BLOCKED_UNKNOWN')
    const requestId = `mcp-${randomUUID()}`
    const frame = encodeNativeIpcFrame({ version: NATIVE_IPC_VERSION, requestId, method, params }, 'request')
    try {
      const reply = await askShield(pipe, frame)
      if (!isReplyTo(requestId, reply)) throw new LostAnswer()
      if (!reply.ok) throw isUse ? deniedUse() : new ShieldAdapterError('DENIED')
      return checkedResult(method, reply.result)
    } catch (error) {
      if (!(error instanceof LostAnswer)) throw error
      hasLostUse ||= isUse
      throw isUse
        ? new ShieldAdapterError('USE_RESULT_UNKNOWN')
        : new ShieldAdapterError('SHIELD_DISCONNECTED', error.message || undefined)
    }
  }

  return { call }
}

function checkedParams(method: TavraBridgeMethod, args: object): object {
  try {
    return assertTavraBridgeParams(method, args)
  } catch (error) {
    throw new ShieldAdapterError('INVALID_INPUT', (error as Error).message.slice(0, 200) || undefined)
  }
}

function checkedResult<Method extends TavraBridgeMethod>(method: Method, result: unknown): TavraBridgeResults[Method] {
  try {
    return sanitizeTavraBridgeResult(method, result)
  } catch {
    throw new LostAnswer('Agent Shield returned an invalid result. Nothing was retried.')
  }
}

/** A refusal has an error in the place of the result, and neither has anything else. */
function isReplyTo(requestId: string, reply: FrameBody): reply is FrameBody & AgentReply {
  const { version, ok, error } = reply
  const isReply = version === NATIVE_IPC_VERSION && reply.requestId === requestId && Object.keys(reply).length === 4
  return isReply && (ok === true ? 'result' in reply : ok === false && error === 'denied')
}
