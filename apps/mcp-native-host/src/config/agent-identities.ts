/** What names an agent in `mcp.json`, on command lines and towards the browser extension. */
export const MCP_CLIENT_ID = /^[a-z0-9][a-z0-9-]{2,62}$/

/** What people see as the agent's name. */
export const MCP_CLIENT_NAME = /^[ -~]{1,60}$/
