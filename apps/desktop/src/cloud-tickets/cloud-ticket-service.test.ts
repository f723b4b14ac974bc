import { expect, it, vi } from 'vitest'
import { aService, policy, textOf } from './test/a-service.ts'

it('lets an agent elsewhere in, by the ticket alone', async () => {
  const { service, call, copied, admission, relay } = await aService()
  const { id, copied: isCopied } = await service.create(policy)
  expect([isCopied, service.relayState(id), service.liveCount()]).toEqual([true, 'connected', 1])
  expect(await textOf(await call())).toBe('hello')
  expect(copied).toHaveLength(1)
  expect(admission.answer).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(relay.free).toHaveLength(1))
})
