/*
 * Checks three functions that return plain values: the MCP address a hosted agent gets, what is
 * said about Shield, and the server entry for a local agent. The address cases go from a page in a
 * browser to the desktop app with a remote, local or missing server choice. The cases before the
 * release pass no release flag, so they hold only while SHIELD_RELEASED is false.
 */
import { SHIELD_MCP_ARGS } from '@orvane-tavra/local-agents/agent-ids'
import { expect, it } from 'vitest'
import { hostedMcpUrl, shieldAvailability, shieldServerConfig } from './connect-command.ts'

const origin = 'https://vault.example'
/**
 * Without an argument `url` is undefined, which hostedMcpUrl turns into an empty text that can't
 * be parsed, and so into null.
 */
const remote = (url?: string) => ({ desktop: true, serverChoice: { mode: 'remote', url } as const })

it.each<[string, Parameters<typeof hostedMcpUrl>[0], string | null]>([
  ['nothing is known of the page', undefined, null],
  ['the page is in a browser', { origin }, `${origin}/mcp`],
  [
    'a browser has a server choice all the same',
    { ...remote('https://other.example'), origin, desktop: false },
    `${origin}/mcp`,
  ],
  [
    'the desktop app has a server elsewhere',
    { ...remote('https://team.example:8443/vault?a#b'), origin },
    'https://team.example:8443/mcp',
  ],
  ['that server has no HTTPS', remote('http://team.example'), null],
  ["that server's address can't be read", remote('team.example'), null],
  ['that server has no address', remote(), null],
  ['the vault is on this computer only', { origin, desktop: true, serverChoice: { mode: 'local' } }, null],
  ['the desktop app has chosen no server yet', { origin, desktop: true }, null],
])('hosted agents get the right address when %s', (_about, place, address) => {
  expect(hostedMcpUrl(place)).toBe(address)
})

it.each([
  [
    'the gateway for AI keys runs',
    true,
    { label: 'Open Shield', section: 'shield' },
    /^Shield already looks after your AI keys\./,
  ],
  [
    'Shield is nowhere yet',
    false,
    {
      label: 'Join the waitlist',
      href: expect.stringMatching(/^mailto:[^?]+@[^?]+\?subject=Agent%20Shield%20pilot%20waitlist$/),
    },
    /^Shield runs on your computer/,
  ],
])('before its release, Shield leads on to what there is when %s', (_about, keysLive, action, summary) => {
  expect(shieldAvailability({ keysLive })).toEqual({
    state: 'soon',
    status: 'Not available yet',
    title: "Local agents can't use your logins yet",
    summary: expect.stringMatching(summary),
    action,
  })
  expect(shieldServerConfig()).toBeNull()
})

it('after its release, Shield has one command for every local agent, which nobody can change for the others', () => {
  expect(shieldAvailability({ released: true, keysLive: true })).toMatchObject({ state: 'released', action: null })
  const server = shieldServerConfig({ released: true })
  expect(server).toEqual({
    command: 'C:\\Program Files\\Orvane Tavra\\Agent Shield\\OrvaneTavra.NativePeerIdentity.exe',
    args: ['launch-agent', 'mcp'],
  })
  // Changes the returned array itself. The next call still gives two arguments, because each call
  // spreads SHIELD_MCP_ARGS into a new array.
  server?.args.push('--agent')
  expect(shieldServerConfig({ released: true })?.args).toEqual(['launch-agent', 'mcp'])
  // The cast gets past the readonly type, so this checks the constant at run time: push throws a
  // TypeError on a frozen array.
  expect(() => (SHIELD_MCP_ARGS as string[]).push('--agent')).toThrow(TypeError)
})
