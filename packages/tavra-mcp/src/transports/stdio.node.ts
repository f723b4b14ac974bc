import { type ServeStdioOptions, type StdioServerHandle, serveStdio } from '@modelcontextprotocol/server/stdio'
import { createOrvaneTavraMcpServer } from '../tools/protocol.ts'
import type { ToolService } from '../tools/tool-service.ts'

/** Serves the tools over standard input and output, for an agent on this computer that starts the process itself. */
export function serveOrvaneTavraStdio({
  service,
  options,
}: {
  service: ToolService
  options?: ServeStdioOptions
}): StdioServerHandle {
  if (!service) throw new TypeError('service is required')
  const requestNamespace = `stdio-${crypto.randomUUID()}`
  return serveStdio(() => createOrvaneTavraMcpServer({ service, requestNamespace }), options)
}
