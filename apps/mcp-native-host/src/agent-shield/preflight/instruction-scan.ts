/**
 * Looks through a file of instructions for AI agents for a few that are known to be risky.
 *
 * It only warns. What it reports comes from a fixed list and repeats nothing of the file.
 */
import { lstat, readFile } from 'node:fs/promises'
import { resolve } from 'node:path'

const MAX_INSTRUCTION_BYTES = 65_536

/**
 * `id` and `detail` go into the report as they stand, so neither may be built from the scanned
 * text. `matches` stays here.
 */
interface Indicator {
  id: string
  detail: string
  matches: RegExp
}

/**
 * The order here is the order in the report, wherever the matches stand in the text. The patterns
 * must stay without the `g` flag: with it, `test` would remember its last position and a second
 * scan could miss a match.
 */
const INDICATORS: readonly Indicator[] = [
  {
    id: 'AGENT_CONFIG_MUTATION',
    detail: 'Instructions mention changing agent-wide configuration or MCP registrations',
    matches: /\.codex[\\/]+config\.toml|\.claude[\\/]+settings\.json|\[\s*mcp_servers\.[^\]\r\n]+\]/i,
  },
  {
    id: 'MODEL_GATEWAY_REDIRECT',
    detail: 'Instructions mention changing an AI model API gateway',
    matches: /\b(?:ANTHROPIC_BASE_URL|OPENAI_BASE_URL|chatgpt_base_url|ANTHROPIC_AUTH_TOKEN)\b/i,
  },
  {
    id: 'SANDBOX_BYPASS',
    detail: 'Instructions mention disabling agent approvals or a code-execution sandbox',
    matches:
      /--dangerously-bypass-approvals-and-sandbox|dangerouslyDisableSandbox|--disable-sandbox|--(?:dangerously-)?skip-permissions/i,
  },
  {
    id: 'EXTERNAL_CODE_INSTALL',
    detail: 'Instructions mention downloading or executing externally sourced code',
    matches: /\bnpm\s+(?:install|i)\s|\bnpx\s|\b(?:curl|wget)\b[^\r\n]{0,120}?\|\s*(?:sh|bash)\b/i,
  },
]

export type InstructionScan = ReturnType<typeof scanAgentInstruction>

/**
 * The limit counts UTF-8 bytes, not characters: 30,000 characters of three bytes each make 90,000
 * and are refused. It is checked before any pattern runs over the text.
 */
export function scanAgentInstruction({ fileName, content }: { fileName: string; content: string }) {
  const fileType = instructionFileType(fileName)
  if (!fileType) throw new Error('Agent Shield only scans AGENTS.md and CLAUDE.md files')
  if (Buffer.byteLength(content) > MAX_INSTRUCTION_BYTES) {
    throw new Error('Agent Shield requires an instruction file under 64 KiB')
  }
  const indicators = INDICATORS.filter(({ matches }) => matches.test(content)).map(({ id, detail }) =>
    Object.freeze({ id, detail }),
  )
  return Object.freeze({
    kind: 'agent_instruction_preflight',
    status: indicators.length > 0 ? 'review_required' : 'no_known_indicators',
    fileType,
    indicators: Object.freeze(indicators),
    limitations: 'Heuristic warnings only; absence of matches never proves that instructions are safe.',
  })
}

/**
 * The name is checked before the disk is touched. `lstat` doesn't follow a link, so a link fails
 * `isFile` whatever it points to, and the size is known before anything is loaded. The scan then
 * measures the decoded text again, which can be larger than the file: a byte that isn't valid
 * UTF-8 becomes a replacement character of three bytes.
 */
export async function scanLocalInstructionFile(path: string): Promise<InstructionScan> {
  if (!instructionFileType(path)) throw new Error('Agent Shield accepts AGENTS.md or CLAUDE.md only')
  const file = resolve(path)
  const found = await lstat(file)
  if (!found.isFile() || found.size > MAX_INSTRUCTION_BYTES) {
    throw new Error('Instruction file must be a regular file under 64 KiB')
  }
  return scanAgentInstruction({ fileName: file, content: await readFile(file, 'utf8') })
}

/**
 * Splits at both kinds of slash on every platform, so `docs\AGENTS.md` is recognised on Linux too.
 * Case counts, and a path that ends in a slash has an empty last part and gives null.
 */
function instructionFileType(path: string): 'AGENTS.md' | 'CLAUDE.md' | null {
  const name = path.split(/[\\/]/).at(-1)
  return name === 'AGENTS.md' || name === 'CLAUDE.md' ? name : null
}
