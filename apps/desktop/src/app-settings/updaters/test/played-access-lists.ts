import { writeFileSync } from 'node:fs'
import { basename } from 'node:path'

export const OWNER = 'S-1-5-21-11-22-33-1001'
export const PRIVATE = `D:PAI(A;OICI;FA;;;${OWNER})`
/** What a folder in a home folder takes from it: the system, the administrators and the owner. */
export const INHERITED = `D:AI(A;OICIID;FA;;;SY)(A;OICIID;FA;;;BA)(A;OICIID;FA;;;${OWNER})`

/** `whoami.exe` and `icacls.exe` of a Windows on which every folder has one access list. `calls` names what was run. */
export function playedAccessLists(list = INHERITED) {
  const calls: string[] = []
  const played = {
    list,
    calls,
    execFile(program: string, [first = '', ...options]: string[]): string {
      const name = basename(program)
      calls.push([name, ...options.filter((option) => !option.endsWith('.txt'))].join(' '))
      if (name === 'whoami.exe') return `"ada-pc\\ada","${OWNER}"\r\n`
      const [what, last = ''] = [options[0], options.at(-1)]
      if (what === '/save') writeFileSync(last, `${basename(first)}\r\n${played.list}\r\n`, 'utf16le')
      if (what === '/inheritance:r') {
        const others = entriesOf(played.list).filter(
          (entry) => !entry.includes('ID;') && !(entry.startsWith('(A;') && sidOf(entry) === OWNER),
        )
        played.list = `D:PAI(A;OICI;FA;;;${last.slice(1, last.indexOf(':'))})${others.join('')}`
      }
      if (what === '/remove') {
        const others = entriesOf(played.list).filter((entry) => sidOf(entry) !== last.slice(1))
        played.list = `D:PAI${others.join('')}`
      }
      return ''
    },
  }
  return played
}

const entriesOf = (list: string) => list.match(/\([^)]*\)/g) ?? []
const sidOf = (entry: string) => entry.slice(entry.lastIndexOf(';') + 1, -1).replace(/^BU$/, 'S-1-5-32-545')
