import { ConfigError } from '../config-error.ts'
import { TOML_END, TOML_START } from '../formats/codex-config-editor.ts'

/** Refuses while Codex's own settings hold an older block for the gateway. Only the person changes that file. */
export function assertNoLegacyBlock(toml: string): void {
  const lines = toml.split(/\r?\n/).map((line) => line.trim())
  const start = lines.indexOf(TOML_START)
  const end = start === -1 ? -1 : lines.indexOf(TOML_END, start)
  if (end === -1) return
  const [first, last] = [start + 1, end + 1]
  const refusal = new ConfigError(
    'codex_legacy_config',
    `Remove lines ${first}–${last} from your .codex/config.toml (from ${TOML_START} to ${TOML_END}), then check again.`,
  )
  throw Object.assign(refusal, { lines: [first, last] })
}
