/**
 * The launcher: it runs a connector that was downloaded, once a trusted publisher's signature is found to be good.
 *
 * People install the launcher from a source that they trust; the connector may come from anywhere. Before the signature
 * is verified, nothing is written or run.
 */
import { spawn } from 'node:child_process'
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isLocalAgentKey, type LocalAgentKey } from '@orvane-tavra/local-agents/agent-ids'
import { CHECKSUM_FILE, CONNECTOR_FILE, checksumLine } from './release-files.ts'
import { TRUSTED_CONNECT_PUBLISHERS, type TrustedPublishers } from './trusted-publishers.ts'
import { readAndVerifySignedConnector } from './verify-release.ts'

const OWNER_READS = 0o400
const STOP_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

/** Runs a program until it ends, or until `stopped` ends it. Returns its exit status, or null if there is none. */
export type RunProgram = (program: string, args: readonly string[], stopped: AbortSignal) => Promise<number | null>

export interface LaunchOptions {
  entryPath: string
  agent: LocalAgentKey
  trusted?: TrustedPublishers
  run: RunProgram
}

/** Runs the command with its arguments and returns its exit status. It never says why it refuses. */
export async function runTrustedConnect(args: readonly string[]): Promise<number> {
  try {
    const [entryPath, agent] = args
    if (args.length !== 2) throw new Error('a connector and an agent are required')
    const { status } = await launchVerifiedConnector({
      entryPath: entryPath!,
      agent: agent as LocalAgentKey,
      run: runInThisTerminal,
    })
    return status
  } catch {
    process.stderr.write('Orvane Tavra refused an unverified connector or invalid installation request.\n')
    return 1
  }
}

export async function launchVerifiedConnector({
  entryPath,
  agent,
  trusted = TRUSTED_CONNECT_PUBLISHERS,
  run,
}: LaunchOptions): Promise<{ status: number; release: string }> {
  if (!isLocalAgentKey(agent)) throw new Error('Supported agent is required')
  if (typeof run !== 'function') throw new Error('trusted process launcher is required')
  const { bundle, release } = await readAndVerifySignedConnector(entryPath, trusted)

  const status = await withStopSignals((stopped) =>
    withWorkingFolder(async (folder) => {
      const copy = join(folder, CONNECTOR_FILE)
      await writeReadOnly(copy, bundle)
      // The connector checks itself against this line before it installs anything.
      await writeReadOnly(join(folder, CHECKSUM_FILE), checksumLine(bundle))
      return run(process.execPath, [copy, agent], stopped)
    }),
  )
  if (status === null || status < 0) throw new Error('signed connector did not complete')
  return { status, release }
}

/** Runs a program that shares the terminal with this one. */
export const runInThisTerminal: RunProgram = (program, args, stopped) =>
  new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'inherit', windowsHide: true, signal: stopped })
    child.once('exit', resolve)
    child.on('error', (error) => {
      // A program that is being stopped still runs for a moment, and its files must stay until it has ended.
      if (child.pid === undefined) reject(error)
    })
  })

/** Lets a signal that would end this process stop `work` instead, so that it can tidy up. */
async function withStopSignals<T>(work: (stopped: AbortSignal) => Promise<T>): Promise<T> {
  const stopping = new AbortController()
  const stop = () => stopping.abort()
  for (const signal of STOP_SIGNALS) process.on(signal, stop)
  try {
    return await work(stopping.signal)
  } finally {
    for (const signal of STOP_SIGNALS) process.off(signal, stop)
  }
}

async function withWorkingFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'orvane-tavra-signed-connect-'))
  try {
    return await work(folder)
  } finally {
    await removeFolder(folder)
  }
}

async function removeFolder(folder: string) {
  if (process.platform === 'win32') {
    // Windows deletes no file that is read-only.
    for (const name of [CONNECTOR_FILE, CHECKSUM_FILE]) await chmod(join(folder, name), 0o600).catch(() => {})
  }
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
}

async function writeReadOnly(path: string, contents: string | Uint8Array) {
  await writeFile(path, contents, { flag: 'wx', mode: OWNER_READS })
  // The process's umask may have taken the right from the owner too.
  if (process.platform !== 'win32') await chmod(path, OWNER_READS)
}
