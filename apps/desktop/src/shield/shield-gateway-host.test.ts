import { afterAll, beforeAll, expect, it } from 'vitest'
import { startAccountServer } from '../../../server/test/account-server.ts'
import { aShield } from './test/a-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())

it('smoke', async () => {
  const { shield, addKey, host } = await aShield(server)
  console.time('status'); console.log(await shield.status()); console.timeEnd('status')
  const key = await addKey('openai')
  console.time('unlock'); console.log(await shield.unlock()); console.timeEnd('unlock')
  console.log(await shield.setProviderKey('openai', key))
  console.log(await shield.connect({ app: 'opencode' }))
  console.log(await shield.apps())
  await host.lock()
  console.log(await shield.apps(), await shield.status())
})
