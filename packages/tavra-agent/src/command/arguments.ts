/** What the command is started with. The ticket itself is never an argument: other users can read those. */
import { readFileSync } from 'node:fs'
import { TicketError } from '../ticket/ticket-string.ts'

export interface Arguments {
  ticketEnv: string | null
  ticketFile: string | null
  port: number
}

export interface TicketSource {
  env: Record<string, string | undefined>
  ticketEnv: string | null
  ticketFile: string | null
  readFile?: (path: string) => string
}

/**
 * Options come in pairs of name and value. If one is repeated, the last value counts.
 */
export function parseArgs(args: readonly string[]): Arguments {
  const parsed: Arguments = { ticketEnv: null, ticketFile: null, port: 0 }
  for (let at = 0; at < args.length; at += 2) {
    const [option, value] = args.slice(at, at + 2)
    // The message doesn't repeat the argument, which may be a ticket and would be printed.
    if (option !== '--ticket-env' && option !== '--ticket-file' && option !== '--port') {
      throw new TicketError('unknown or unsafe argument')
    }
    // An option at the very end has no value, and in `--port --ticket-env` the second name isn't
    // taken for one.
    if (value === undefined || value.startsWith('--')) throw new TicketError('missing value')
    if (option === '--ticket-env') parsed.ticketEnv = value
    else if (option === '--ticket-file') parsed.ticketFile = value
    else parsed.port = portOf(value)
  }
  return parsed
}

function portOf(value: string): number {
  // `Number` alone would also take "0x10" or an empty text. 99999 passes the pattern but not the
  // range.
  if (!/^\d{1,5}$/.test(value) || Number(value) > 65_535) throw new TicketError('invalid port')
  return Number(value)
}

/** Returns the ticket's text from the one place that is named. */
export function loadTicketString(source: TicketSource): string {
  const { env, ticketEnv, ticketFile, readFile = (path) => readFileSync(path, 'utf8') } = source
  // Equal means both or neither. An empty name counts as not given.
  if (Boolean(ticketEnv) === Boolean(ticketFile)) {
    throw new TicketError('give exactly one of --ticket-env or --ticket-file')
  }
  if (ticketEnv) {
    // Checked before the next message repeats the name, since a ticket could have been put here by
    // mistake.
    if (!/^[A-Za-z_]\w{0,127}$/.test(ticketEnv)) throw new TicketError('invalid environment variable name')
    const text = env[ticketEnv]
    if (!text) throw new TicketError(`environment variable ${ticketEnv} is not set`)
    return text
  }
  try {
    // Set for certain here: exactly one of the two is given, and it wasn't `ticketEnv`.
    return readFile(ticketFile!)
  } catch {
    throw new TicketError('could not read the ticket file')
  }
}
