export { type McpErrorCode, OrvaneTavraMcpError } from './errors.ts'
export { HOSTED_REFUSAL_CODES, HOSTED_REFUSALS, type HostedRefusalCode, hostedRefusal } from './hosted-refusals.ts'
export {
  type AuthenticatedHandlerOptions,
  createAuthenticatedOrvaneTavraMcpHandler,
  createOrvaneTavraMcpHandler,
} from './http-handlers.ts'
export { assertPurpose, isOpaqueId } from './input-rules.ts'
export { type AuthInfo, createOrvaneTavraMcpServer, type HttpOptions, type McpHttpHandler } from './protocol.ts'
export type * from './tool-inputs.ts'
export type * from './tool-results.ts'
export { SafeAuditEvent, SafeReceipt } from './tool-results.ts'
export type { ToolService } from './tool-service.ts'
