/**
 * The native bridge: messages between the program that serves agents on the owner's computer and the companion extension,
 * which holds the unlocked vault.
 *
 * Neither end trusts the other's data. Both read parameters and results member by member, and pass on nothing else.
 */
export {
  assertTavraBridgeResponse,
  dispatchTavraBridgeRequest,
  MAX_BRIDGE_BYTES,
  type TavraBridgeAnswer,
  type TavraBridgeHello,
  type TavraBridgeResponse,
  type TavraBridgeService,
  tavraBridgeHello,
} from './bridge-messages.ts'
export {
  assertTavraBridgeParams,
  assertTavraBridgeRequest,
  TAVRA_MCP_BRIDGE_METHODS,
  TAVRA_MCP_BRIDGE_VERSION,
  type TavraBridgeMethod,
  type TavraBridgeParams,
  type TavraBridgeRequest,
} from './bridge-requests.ts'
export { sanitizeTavraBridgeResult, type TavraBridgeResults } from './bridge-results.ts'
export { WEBMCP_MAX_BYTES, type WebMcpDiscovery, type WebMcpTool } from './webmcp-discovery.ts'
