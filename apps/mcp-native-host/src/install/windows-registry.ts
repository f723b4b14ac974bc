/** The Windows registry, through the system's own `reg.exe`. */
import { execFile } from 'node:child_process'
import { win32 } from 'node:path'
import { promisify } from 'node:util'

/** Returns what the tool printed on standard output. Fails when the tool does. */
export async function runRegistryTool(args: readonly string[], env: NodeJS.ProcessEnv): Promise<string> {
  const run = promisify(execFile)(registryTool(env), args, { env, windowsHide: true })
  run.child.stdin?.end()
  try {
    return (await run).stdout
  } catch (cause) {
    // The cause has several lines, and people see this message.
    throw new Error(`Windows registry: ${args.slice(0, 2).join(' ')} failed`, { cause })
  }
}

export function registryTool({ SystemRoot }: NodeJS.ProcessEnv): string {
  return SystemRoot ? win32.join(SystemRoot, 'System32', 'reg.exe') : 'reg.exe'
}

/** Arguments that make `value` the key's default value, in place of the one it had. */
export function addKey(key: string, value: string): string[] {
  return ['ADD', key, '/ve', '/t', 'REG_SZ', '/d', value, '/f']
}

export function deleteKey(key: string): string[] {
  return ['DELETE', key, '/f']
}
