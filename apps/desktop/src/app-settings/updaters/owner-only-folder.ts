/**
 * Makes a folder on Windows private to the owner's account, with the system's own programs.
 *
 * Accounts are told apart by their SIDs alone, which the access list holds when it is saved to a file. Names are printed
 * in the language and code page of the system.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ConfigError } from '../config-error.ts'

export interface AccessListTools {
  /** Runs a program, waits for its end and returns what it has printed. */
  execFile?: (program: string, options: string[], how: { encoding: 'utf8'; windowsHide: true }) => string
  /** Reads an access list that was saved, which is UTF-16. */
  readSaved?: (path: string) => string
  /** The folder of Windows. */
  systemRoot?: string | undefined
}

interface AccessEntry {
  type: string | undefined
  flags: string | undefined
  rights: string | undefined
  sid: string
}

interface AccessList {
  /** Whether it takes nothing from the folder above. */
  isProtected: boolean
  entries: AccessEntry[]
}

const SID = /^S-1(-\d+){2,}$/
const FULL_CONTROL = /^(FA|0x1f01ff)$/i

/** What a saved access list may hold in place of a SID. */
// biome-ignore format: a table reads by its columns
const SDDL_ALIASES = new Map([
  ['SY', 'S-1-5-18'],     ['BA', 'S-1-5-32-544'], ['BU', 'S-1-5-32-545'],
  ['BG', 'S-1-5-32-546'], ['PU', 'S-1-5-32-547'], ['AU', 'S-1-5-11'],
  ['WD', 'S-1-1-0'],      ['CO', 'S-1-3-0'],      ['CG', 'S-1-3-1'],
  ['OW', 'S-1-3-4'],      ['IU', 'S-1-5-4'],      ['NU', 'S-1-5-2'],
  ['SU', 'S-1-5-6'],      ['AN', 'S-1-5-7'],      ['PS', 'S-1-5-10'],
  ['RC', 'S-1-5-12'],     ['LS', 'S-1-5-19'],     ['NS', 'S-1-5-20'],
  ['AC', 'S-1-15-2-1'],   ['RD', 'S-1-5-32-555'], ['RU', 'S-1-5-32-554'],
])

export function makeOwnerOnly(
  folder: string,
  {
    execFile = execFileSync,
    readSaved = (path) => readFileSync(path, 'utf16le'),
    systemRoot = 'C:\\Windows',
  }: AccessListTools = {},
): void {
  try {
    const owner = currentSid()
    if (isOwnerOnly(accessList(), owner)) return
    // Files and folders inside inherit this.
    run('icacls.exe', folder, '/inheritance:r', '/grant:r', `*${owner}:(OI)(CI)F`)
    const others = new Set(accessList().entries.map((entry) => entry.sid))
    others.delete(owner)
    for (const sid of others) run('icacls.exe', folder, '/remove', `*${sid}`)
    if (!isOwnerOnly(accessList(), owner)) throw unexpected('access list')
  } catch (cause) {
    const refusal = new ConfigError(
      'private_config_directory_required',
      `Shield could not make ${folder} private to your Windows account, so nothing was written. ` +
        'Right-click the folder, open Properties > Security, leave only your own account with Full control, then connect again.',
    )
    refusal.cause = cause
    throw refusal
  }

  function currentSid(): string {
    const [, sid = ''] = /"([^"]*)"\s*$/.exec(run('whoami.exe', '/user', '/fo', 'csv', '/nh')) ?? []
    if (!SID.test(sid)) throw unexpected('account')
    return sid
  }

  function accessList(): AccessList {
    const saved = join(tmpdir(), `tavra-acl-${randomBytes(8).toString('hex')}.txt`)
    try {
      run('icacls.exe', folder, '/save', saved)
      return parseAccessList(readSaved(saved))
    } finally {
      try {
        rmSync(saved, { force: true })
      } catch {}
    }
  }

  /** A program of the system's own folder: another of that name may stand on the search path. */
  function run(program: string, ...options: string[]): string {
    const path = join(systemRoot, 'System32', program)
    return execFile(path, options, { encoding: 'utf8', windowsHide: true })
  }
}

function isOwnerOnly({ isProtected, entries }: AccessList, owner: string): boolean {
  const isOwn = ({ type, flags, sid }: AccessEntry) => type === 'A' && sid === owner && !flags?.includes('ID')
  return isProtected && entries.every(isOwn) && entries.some(({ rights = '' }) => FULL_CONTROL.test(rights))
}

/** Reads a line such as `D:PAI(A;OICI;FA;;;S-1-5-21-1-2-3-1001)`. */
function parseAccessList(saved: string): AccessList {
  const line = saved.split(/\r?\n/).find((text) => text.startsWith('D:')) ?? ''
  const [, flags, list] = /^D:([A-Z]*)((?:\([^)]*\))*)$/.exec(line) ?? []
  if (flags === undefined || list === undefined) throw unexpected('access list')
  const entries = [...list.matchAll(/\(([^)]*)\)/g)].map(([, text = '']) => {
    const [type, inheritance, rights, , , account = ''] = text.split(';')
    const sid = SDDL_ALIASES.get(account) ?? account
    if (!SID.test(sid)) throw unexpected('account')
    return { type, flags: inheritance, rights, sid }
  })
  return { isProtected: flags.includes('P'), entries }
}

function unexpected(what: string): Error {
  return new Error(`unexpected ${what}`)
}
