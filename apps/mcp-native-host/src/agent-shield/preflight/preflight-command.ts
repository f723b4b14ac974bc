import { configPathInUse } from '../../config/config-file.ts'
import { loadNativeHostConfig } from '../../config/load-config.ts'
import type { SystemUser } from '../../system-user.ts'
import { inspectNativeAgentExposure } from './agent-exposure.ts'
import { scanLocalInstructionFile } from './instruction-scan.ts'

/** Reports on a file of instructions for agents, or without one on the agents that this computer knows. Returns the exit status. */
export async function runPreflight([file]: readonly string[], user: SystemUser): Promise<number> {
  try {
    const report = file
      ? await scanLocalInstructionFile(file)
      : inspectNativeAgentExposure(await loadNativeHostConfig(configPathInUse(user)))
    process.stdout.write(`${JSON.stringify(report, null, 2)}\n`)
    return 0
  } catch {
    // The cause may quote what was read.
    process.stderr.write('Agent Shield could not inspect this local configuration or instruction file.\n')
    return 1
  }
}
