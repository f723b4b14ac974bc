/** What page and desktop app both say of Agent Shield, the program between local agents and the vault. */

/** Whether local agents can use logins through Agent Shield. Decided for each release: see `docs/agent-shield.md`. */
export const SHIELD_RELEASED: boolean = false

/** Where the installer puts the host of Agent Shield, unless Windows keeps its programs elsewhere. */
export const SHIELD_HOST_EXE = 'C:\\Program Files\\Orvane Tavra\\Agent Shield\\OrvaneTavra.NativePeerIdentity.exe'

/** With these arguments, the host answers as an MCP server. */
export const SHIELD_MCP_ARGS: readonly string[] = Object.freeze(['launch-agent', 'mcp'])
