/** The ids of the AI apps that people know by name. Grants, tokens and settings hold them, so none may ever change. */
export const AgentId = Object.freeze({
  ANTIGRAVITY: 'antigravity-orvane-tavra',
  CHATGPT: 'chatgpt-orvane-tavra',
  /** Claude Code on the owner's computer, and Claude at its provider. */
  CLAUDE: 'claude-orvane-tavra',
  CLAUDE_DESKTOP: 'claude-desktop-orvane-tavra',
  CODEX: 'codex-orvane-tavra',
  CURSOR: 'cursor-orvane-tavra',
  GEMINI: 'gemini-orvane-tavra',
  GROK: 'grok-orvane-tavra',
})
