/*
 * Checks what a sign-up says while the mail provider turns every request down, and that it works
 * once the provider accepts. A local HTTP server plays the provider, and the account server is
 * pointed at it by its port.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, vi } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { aWebVault } from '../test/a-web-vault.ts'
import { sendSignupCode } from './sign-up-flow.ts'

it('says who can help when no mail can be sent, and takes no tries away for it', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  // Read anew for each request, so changing it later turns the refusing provider into an accepting
  // one.
  let status = 401
  const provider = createServer((_request, response) => response.writeHead(status).end())
  await once(provider.listen(0, '127.0.0.1'), 'listening')
  const server = await startAccountServer({
    RESEND_API_KEY: 'a-wrong-key',
    ORVANE_TAVRA_MAIL_FROM: 'vault@example.org',
    ORVANE_TAVRA_MAIL_API_URL: `http://127.0.0.1:${(provider.address() as AddressInfo).port}`,
  })
  const { app, shown } = await aWebVault(server)

  // Each round must show the mail message. A rate limit reached on the way would show 'Too many
  // codes requested' and fail the match.
  for (let tries = 0; tries < 25; tries++) {
    expect(await sendSignupCode(app, 'ada@example.org')).toBe(false)
    expect(shown()).toMatch(/No mail could be sent to this address\. .* whoever runs this server can help\./)
  }
  status = 200
  expect(await sendSignupCode(app, 'ada@example.org')).toBe(true)

  await server.stop()
  provider.close()
  logged.mockRestore()
})
