/** The programs under `bin`. The single-file connector holds them too, each as one of its modes. */
import { join } from 'node:path'

export type Program =
  'install-host' | 'native-host' | 'codex-headers' | 'claude-headers' | 'client-headers' | 'claude-desktop-bridge'

export const MODE_SWITCH = '--tavra-connect-mode='

const PROGRAMS = join(import.meta.dirname, '../../bin')

/** Returns what a runtime gets to run the program: the file, and the arguments that stand before all others. */
export function programArguments(program: Program, connector?: string): [string, ...string[]] {
  return connector ? [connector, `${MODE_SWITCH}${program}`] : [join(PROGRAMS, `${program}.ts`)]
}
