/** Paths that a service answers while it is on. While it is off they don't exist, whoever asks. */

const REMOTE_MCP_PATHS = [
  '/mcp',
  '/oauth/register',
  '/oauth/authorize',
  '/oauth/token',
  '/oauth/consent-info',
  '/.well-known/oauth-protected-resource',
  '/.well-known/oauth-protected-resource/mcp',
  '/.well-known/oauth-authorization-server',
  '/api/agent/v1/pending',
]

const RELAY_ROUTES_PATH = '/api/agent/v1/relay-routes'

export function isRemoteMcpPath(path: string): boolean {
  return REMOTE_MCP_PATHS.includes(path)
}

export function isRelayRoutesPath(path: string): boolean {
  return path === RELAY_ROUTES_PATH || path.startsWith(`${RELAY_ROUTES_PATH}/`)
}

/** While signed uses are off, these paths still tell callers who may use them that they are off. */
export function isSignedUsePath(path: string): boolean {
  return path.startsWith('/api/agent/v2/')
}

export function isCloudPath(path: string): boolean {
  return path === '/api/agent/v1/stop-epoch' || isRelayRoutesPath(path)
}
