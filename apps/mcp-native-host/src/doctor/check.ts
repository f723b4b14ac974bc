/** One thing that the doctor has looked at, and what it found, on one line. */
export interface Check {
  name: CheckName
  ok: boolean
  detail: string
}

export type CheckName = 'local_mcp' | 'tool_surface' | 'extension_session' | 'grant_surface' | 'browser_registration'

export function oneLine(text: string): string {
  return text.replace(/[\r\n]+/g, ' ').slice(0, 500)
}
