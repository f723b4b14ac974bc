/*
 * Puts questions to an HTTPS server on loopback that plays the vault server and takes its answers
 * from a list. The tests look at what `find` returns, which lines reach the log and how many
 * connections were used.
 */
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo, Socket } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { identity } from '../test/a-relay.ts'
import { createRegistrations } from './registrations.ts'

/** Asks a vault server that does with each request what `answers` says in turn. */
async function questionsTo(answers: (number | string | 'break off')[]) {
  const connections = new Set<Socket>()
  const server = createServer(identity, ({ socket }, response) => {
    connections.add(socket)
    // One entry for each request, so a question that is asked again takes two.
    const answer = answers.shift()!
    if (answer === 'break off') socket.destroy()
    else if (typeof answer === 'number') response.writeHead(answer).end()
    else response.end(answer)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const log: string[] = []
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
  const registrations = createRegistrations({ url, ...identity }, (line: string) => log.push(line))
  onTestFinished(() => {
    registrations.close()
    server.close()
  })
  return { find: () => registrations.find('token'), log, connections }
}

const UNKNOWN = '{"routeId":null,"valid":false,"expiresAt":null}'

it('tells the operator once what is wrong, and when it is right again', async () => {
  // The second 403 repeats the reason of the first and isn't logged. In the third answer `1` is
  // neither true nor false, which is a new reason. The first good answer logs the recovery, and
  // the second has nothing left to report.
  const { find, log } = await questionsTo([403, 403, '{"valid":1}', UNKNOWN, UNKNOWN])
  for (let turn = 0; turn < 3; turn++) await expect(find()).rejects.toThrow()
  for (let turn = 0; turn < 2; turn++) expect(await find()).toBeNull()
  expect(log).toEqual([
    "The vault server can't be asked, so no PC gets in: it answers with status 403",
    "The vault server can't be asked, so no PC gets in: it gives a strange answer",
    'The vault server answers again.',
  ])
})

it('asks again when the vault server has closed the connection that was kept', async () => {
  // The second `find` takes two entries: its kept connection is reset, so it asks once more over a
  // new one.
  const { find, log, connections } = await questionsTo([UNKNOWN, 'break off', UNKNOWN])
  expect(await find()).toBeNull()
  expect(await find()).toBeNull()
  expect(connections.size).toBe(2)
  expect(log).toEqual([])
})
