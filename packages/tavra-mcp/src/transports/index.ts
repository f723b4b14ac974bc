export type { AuthInfo, HttpOptions, McpHttpHandler } from '../tools/protocol.ts'
export {
  type AuthenticatedHandlerOptions,
  createAuthenticatedOrvaneTavraMcpHandler,
  createOrvaneTavraMcpHandler,
} from './http-handlers.ts'
