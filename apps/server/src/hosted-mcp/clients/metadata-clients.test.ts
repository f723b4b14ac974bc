/*
 * Drives the store of clients through `prepare` and `find`, with a clock moved by hand and a spy
 * in place of the network. `serve` sets what the spy answers, and each test begins with an empty
 * store and a good document. The first tests cover how long a client is remembered and how often
 * documents may be fetched; the later ones show that a bad id is refused before the fetch and a
 * bad document after it. `find` only reads what is known, so `prepare` has to be awaited first.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { aClock } from '../../../test/clock.ts'
import type { FetchClientMetadata } from './fetch-client-metadata.ts'
import { createMetadataClients } from './metadata-clients.ts'

const ID = 'https://client.example/app.json'
const HOUR = 60 * 60_000
const ABOUT = { client_id: ID, client_name: 'Client', redirect_uris: ['https://client.example/callback'] }
const UNFETCHED = 'The client metadata document could not be fetched'
const WRONG_ID = 'client_id is not a valid metadata document URL'
const SECRET = 'client metadata document must not hold a client secret'
const REDIRECT_COUNT = 'redirect_uris must contain one to five URLs'
const WRONG_REDIRECT = 'redirect_uris must be exact HTTPS or loopback http URLs'

const clock = aClock()
const fetchDocument = vi.fn<FetchClientMetadata>()
let clients: ReturnType<typeof createMetadataClients>
beforeEach(() => {
  fetchDocument.mockReset()
  serve(ABOUT)
  // The store makes its own rate windows, so the fetches of one test don't count against the next.
  clients = createMetadataClients(clock.now, fetchDocument)
})

function serve(document: unknown, contentType = 'application/json; charset=utf-8', status = 200) {
  // A string is served as it stands, so that a test can send text that isn't JSON. For an object,
  // JSON leaves out properties that are undefined, which is how a document without a name is made
  // below.
  const text = typeof document === 'string' ? document : JSON.stringify(document)
  fetchDocument.mockImplementation(async () => ({ status, contentType, text }))
}

it('a client is fetched once an hour, however many people connect it', async () => {
  expect(clients.find(ID)).toBeNull()
  // Both calls begin before the fetch has ended. The second finds the promise of the first in
  // `loading` and waits for it; the later call for ada returns at once, as the client is known by
  // then.
  await Promise.all([clients.prepare(ID, 'ada'), clients.prepare(ID, 'bob')])
  await clients.prepare(ID, 'ada')
  expect(clients.find(ID)).toEqual({ id: ID, name: 'Client', redirectUris: ABOUT.redirect_uris })
  expect(fetchDocument).toHaveBeenCalledTimes(1)

  // A client is known only while `expiresAt` is greater than the time, so after exactly one hour
  // it is already gone.
  clock.advance(HOUR)
  expect(clients.find(ID)).toBeNull()
  await clients.prepare(ID, 'ada')
  expect(fetchDocument).toHaveBeenCalledTimes(2)
})

it('only the 500 clients that were fetched last are remembered', async () => {
  // Answers with the asked address as `client_id`, since a document that names another id is
  // refused.
  fetchDocument.mockImplementation(async ({ href }) => {
    return { status: 200, contentType: 'application/json', text: JSON.stringify({ ...ABOUT, client_id: href }) }
  })
  const idOf = (number: number) => `https://client.example/${number}`
  const fetchAll = async (...numbers: number[]) => {
    // Each number has an owner of its own, or the limit of five fetches a minute would stop the
    // loop. Waiting for each fetch also fixes the order in which the clients are remembered.
    for (const number of numbers) await clients.prepare(idOf(number), `owner ${number}`)
  }
  await fetchAll(0, 1)
  clock.advance(HOUR)
  // Expired clients stay in the map until they are replaced or pushed out. Fetching 1 and then 0
  // again moves each to the end, which leaves the order 1, 0. The numbers 2 to 499 fill the map to
  // 500, and 500 pushes out the first, which is 1. If a renewed client kept its old place, 0 would
  // go instead.
  await fetchAll(1, 0, ...Array.from({ length: 499 }, (_, number) => number + 2))
  expect([0, 1, 2].map((number) => clients.find(idOf(number))?.id)).toEqual([idOf(0), undefined, idOf(2)])
})

it.each(['otc_client', undefined])('a client with the id %s has no document that could be fetched', async (id) => {
  await clients.prepare(id, null)
  expect(fetchDocument).not.toHaveBeenCalled()
})

it('what went wrong while fetching isn’t told, and the next try fetches again', async () => {
  // Only the first fetch fails. The failed load is taken out of `loading`, or the second call
  // would wait for the same rejected promise.
  fetchDocument.mockRejectedValueOnce(new Error('connect ECONNREFUSED 10.0.0.1:443'))
  await expect(clients.prepare(ID, 'ada')).rejects.toMatchObject({ message: UNFETCHED })
  await clients.prepare(ID, 'ada')
  expect(clients.find(ID)?.name).toBe('Client')
})

it.each([
  ['strangers together', null, 20],
  ['a signed-in owner', 'eve', 5],
])(
  '%s can make the server fetch only so many documents a minute, and keep no owner from connecting',
  async (_who, accountId, fetches) => {
    // A refusal becomes text, and a success would stay undefined. The served document carries the
    // id of ABOUT, so even the fetches within the limit end in a refusal; they count all the same,
    // because counting comes before the fetch.
    const fetchNext = (n: number) => clients.prepare(`https://client.example/${n}`, accountId).catch(String)
    const answers = await Promise.all(Array.from({ length: fetches + 1 }, (_, n) => fetchNext(n)))
    expect(answers.filter((answer) => answer?.includes('Too many client metadata fetches'))).toHaveLength(1)
    // Ada has a count of her own, which neither the strangers nor eve have used up.
    await clients.prepare(ID, 'ada')
    expect(clients.find(ID)?.name).toBe('Client')
  },
)

describe('a client', () => {
  it.each([
    ['the whole site', 'https://client.example/'],
    ['a port', 'https://client.example:8443/app.json'],
    ['an address', 'https://127.0.0.1/app.json'],
    ['an IPv6 address', 'https://[::1]/app.json'],
    ['a name without a dot', 'https://localhost/app.json'],
    ['a host in capitals', 'https://Client.example/app.json'],
    ['a fragment', `${ID}#a`],
    ['a user', 'https://ada@client.example/app.json'],
    ['a path that leads elsewhere', 'https://client.example/a/%2e%2e/app.json'],
  ])('whose id names %s is refused before anything is fetched', async (_about, id) => {
    await expect(clients.prepare(id, 'ada')).rejects.toThrow(WRONG_ID)
    expect(fetchDocument).not.toHaveBeenCalled()
  })

  // For a secret, the mere presence of the property counts, so even an empty text is refused. Six
  // equal redirects are still six, as duplicates aren't merged.
  it.each([
    ['has the id of another one', { client_id: `${ID}/` }, 'client metadata document client_id must equal its URL'],
    ['has a secret', { client_secret: '' }, SECRET],
    ['had a secret', { client_secret_expires_at: 1 }, SECRET],
    [
      'proves itself with a key',
      { token_endpoint_auth_method: 'private_key_jwt' },
      'only public clients (token_endpoint_auth_method none) are supported',
    ],
    ['has no redirects', { redirect_uris: [] }, REDIRECT_COUNT],
    ['has six', { redirect_uris: Array(6).fill('https://client.example/') }, REDIRECT_COUNT],
    ['has a text for redirects', { redirect_uris: 'http' }, REDIRECT_COUNT],
    ['has a redirect over plain http', { redirect_uris: ['http://client.example/'] }, WRONG_REDIRECT],
    [
      'has a redirect to another site',
      { redirect_uris: ['https://thief.example/'] },
      'redirect_uris must be on the same origin as the client_id',
    ],
  ])('whose document says that it %s is refused', async (_what, change, refusal) => {
    serve({ ...ABOUT, ...change })
    await expect(clients.prepare(ID, 'ada')).rejects.toThrow(refusal)
  })

  it.each([
    ['a page', JSON.stringify(ABOUT), 'text/json', 'client metadata document must be JSON'],
    ['text', 'hello', 'application/json', 'client metadata document is not valid JSON'],
    ['a list', [ABOUT], 'application/json', 'client metadata document must be a JSON object'],
  ])('whose document is %s is refused', async (_what, document, contentType, refusal) => {
    serve(document, contentType)
    await expect(clients.prepare(ID, 'ada')).rejects.toThrow(refusal)
  })

  // The document itself is good, so the status alone decides. Reading it checks the status again
  // and doesn't rely on the fetching function to have refused it.
  it('whose document came with a redirect is refused, whoever fetched it', async () => {
    serve(ABOUT, 'application/json', 302)
    await expect(clients.prepare(ID, 'ada')).rejects.toThrow('client metadata document could not be fetched')
    expect(clients.find(ID)).toBeNull()
  })

  it.each([
    ['a program on the person’s device', { redirect_uris: ['http://127.0.0.1/callback'] }, 'Client'],
    ['a tab in its name', { client_name: 'My\tclient' }, 'My client'],
    ['no name', { client_name: undefined }, 'client.example'],
  ])('with %s is taken', async (_about, change, name) => {
    serve({ ...ABOUT, ...change }, 'application/ld+json')
    await clients.prepare(ID, 'ada')
    expect(clients.find(ID)?.name).toBe(name)
  })
})
