import { setTimeout } from 'node:timers/promises'

/** Waits for a message from the vault server to an address, and returns the code in the newest one. */
export async function mailedCode(origin: string, email: string): Promise<string> {
  const answer = await fetch(`${origin}/api/dev/outbox?email=${encodeURIComponent(email)}`)
  const { message } = (await answer.json()) as { message: { text: string } | null }
  const code = message?.text.match(/\b\d{6}\b/)?.[0]
  return code ?? setTimeout(100).then(() => mailedCode(origin, email))
}
