import { dispatchTavraBridgeRequest, type TavraBridgeService } from '@orvane-tavra/tavra-mcp/bridge'
import type { ToolService } from '@orvane-tavra/tavra-mcp/tools'
import { onTestFinished } from 'vitest'
import { aToolService } from '../../../packages/tavra-mcp/src/test/tool-service.ts'
import type { NativeHostConfig } from '../src/config/native-host-config.ts'
import { createNativeHostMcpServer } from '../src/host/mcp-endpoint.ts'

/** Has a program wait for the host's answer without a limit: it is served by the test, which a busy machine holds up. */
export const WITH_PATIENCE = '--import=data:text/javascript,AbortSignal.timeout=()=>new%20AbortController().signal'

/** Serves the agents of a configuration, as if a browser with an open vault had started the native host. */
export async function serveOpenVault(config: NativeHostConfig, answers: Partial<ToolService> = {}) {
  const companion = aToolService(answers) as unknown as TavraBridgeService
  const channel = { request: (message: unknown) => dispatchTavraBridgeRequest(companion, message) }
  const endpoint = createNativeHostMcpServer({ channel, config })
  await endpoint.listen()
  onTestFinished(() => endpoint.close())
  return endpoint
}
