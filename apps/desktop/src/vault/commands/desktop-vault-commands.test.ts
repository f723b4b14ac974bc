/*
 * Drives `dispatch` through whole commands, with a fake session, mocked item methods and a sender
 * check that a test can switch off midway. `beforeEach` renews that shared state, so a dispatcher
 * has to be made inside the test that uses it, through `someCommands` or, with a first sign-in
 * done, `unlockedCommands`. Promises that a test settles by hand keep a command under way while
 * others arrive. Since refusals share one text, many tests also look at the mocks or the state to
 * see how far a command came. One test puts items from a running test server behind the same
 * dispatcher.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { startTestServer } from '../../../../server/test/test-server.ts'
import type { Sender } from '../../runtime/desktop-runtime.ts'
import type { ItemView } from '../items/item-view.ts'
import { anOwner } from '../items/test/an-owner.ts'
import { encodings, randomSecrets } from '../items/test/random-secrets.ts'
import { createDesktopVaultCommands, type DesktopVaultCommandsOptions } from './desktop-vault-commands.ts'

const refusal = 'Vault command unavailable.'
/**
 * `readCredentials` builds an object of its own, so the blanking after a sign-in doesn't reach
 * this one.
 */
const credentials = { email: 'ada@example.org', password: 'correct horse' }
/**
 * An empty object will do: the dispatcher compares senders by identity and hands them to
 * `isTrustedSender`, but reads nothing from them.
 */
const event = {} as Sender
const locked = { unlocked: false, ownerId: null, generation: null }

/** The vault's session. A test decides when a sign-in ends. */
function aSession() {
  // Counts locks alone. A first sign-in therefore leaves it at 0, and one that follows a lock has
  // 1.
  let generation = 0
  let isOpen = false
  return {
    signIn: vi.fn(async (_credentials: object): Promise<{ status: 'unlocked' | 'second_factor_required' }> => {
      isOpen = true
      return { status: 'unlocked' }
    }),
    completeSecondFactor: vi.fn(async (_code: string): Promise<{ status: 'unlocked' }> => {
      isOpen = true
      return { status: 'unlocked' }
    }),
    lock: vi.fn(() => {
      isOpen = false
      // The owner is 'ada' after every sign-in, so this number alone tells a reopened vault from
      // one that stayed open.
      generation++
    }),
    isUnlocked: () => isOpen,
    context: () => (isOpen ? { ownerId: 'ada', generation } : null),
  }
}

let vault: ReturnType<typeof aSession>
let isTrusted: boolean
const items = { list: vi.fn(), save: vi.fn(), reveal: vi.fn(), remove: vi.fn() }
beforeEach(() => {
  vault = aSession()
  isTrusted = true
  // The item mocks outlive a test. Without the reset, calls and prepared answers would leak into
  // the next one.
  for (const method of Object.values(items)) method.mockReset()
})

function someCommands(options: Partial<DesktopVaultCommandsOptions> = {}) {
  // `isTrusted` is read at each check, so a change acts on commands already under way, while
  // `vault` is taken once, here. The options come last, so that even an explicit `undefined`
  // displaces a default.
  return createDesktopVaultCommands({ vault, items, isTrustedSender: () => isTrusted, ...options })
}

async function unlockedCommands(options?: Partial<DesktopVaultCommandsOptions>) {
  const { dispatch } = someCommands(options)
  // This raises the dispatcher's epoch to 1 and leaves a call on `vault.signIn`, which a test that
  // counts calls must clear first.
  await dispatch(event, 'signIn', { ...credentials })
  return dispatch
}

it('signs in, also with a second step, and says who has the vault open', async () => {
  const { dispatch } = someCommands()
  // The prepared answer replaces the fake's own code once, so the vault stays shut, as
  // `authenticate` demands for this status. The token shows that only `status` is copied into the
  // answer.
  vault.signIn.mockResolvedValueOnce({ status: 'second_factor_required', token: 'x' } as never)
  expect(await dispatch(event, 'signIn', { ...credentials })).toEqual({ status: 'second_factor_required' })
  expect(await dispatch(event, 'state')).toEqual(locked)
  expect(await dispatch(event, 'completeSecondFactor', { code: '12 34-56' })).toEqual({ status: 'unlocked' })
  expect(vault.completeSecondFactor).toHaveBeenCalledWith('12 34-56')
  expect(await dispatch(event, 'state')).toEqual({ unlocked: true, ownerId: 'ada', generation: 0 })
  expect(await dispatch(event, 'lock')).toEqual(locked)
  // Nothing of the password is left where it was read.
  expect(vault.signIn.mock.calls).toEqual([[{ email: '', password: '' }]])
})

// The window closes just as the fake sign-in settles: the check at the start of `dispatch` still
// passes, and the one after the wait doesn't. All three ends go through the `finally` of
// `authenticate`, which locks, even where the vault was never opened.
it.each<[string, () => unknown]>([
  ['opens the vault', () => vault.signIn.mockImplementationOnce(async () => closingWindow(await aSignIn()))],
  [
    'asks for a second step',
    () => vault.signIn.mockImplementationOnce(async () => closingWindow({ status: 'second_factor_required' })),
  ],
  [
    'fails',
    () => vault.signIn.mockImplementationOnce(async () => Promise.reject(closingWindow(new Error('wrong password')))),
  ],
])('locks when the window has gone by the time that a sign-in %s', async (_end, prepare) => {
  const { dispatch } = someCommands()
  // Called only now because the table is built before `beforeEach` has made a `vault`.
  prepare()
  await expect(dispatch(event, 'signIn', { ...credentials })).rejects.toThrow(refusal)
  expect(vault.lock).toHaveBeenCalledTimes(1)
  expect(vault.isUnlocked()).toBe(false)
})

/**
 * Goes to the session directly, so the vault opens without the dispatcher's epoch rising.
 */
const aSignIn = () => vault.completeSecondFactor('')
/**
 * Hands its argument back so that it can wrap an answer or an error. The argument is evaluated
 * first, so the window closes after the work is done.
 */
function closingWindow<Answer>(answer: Answer): Answer {
  isTrusted = false
  return answer
}

it('lets a sign-in run alone, and a lock at any time', async () => {
  const dispatch = await unlockedCommands()
  const signedIn = Promise.withResolvers<{ status: 'unlocked' }>()
  vault.signIn.mockReturnValueOnce(signedIn.promise)
  // `dispatch` runs without a pause up to the call of `vault.signIn`, so the window is already
  // noted as signing in when the next line starts.
  const signIn = dispatch(event, 'signIn', { ...credentials })
  await expect(dispatch(event, 'signIn', { ...credentials })).rejects.toThrow(refusal)
  await expect(dispatch(event, 'items.list')).rejects.toThrow(refusal)
  expect(items.list).not.toHaveBeenCalled()
  expect(await dispatch(event, 'state')).toMatchObject({ unlocked: true })
  expect(await dispatch(event, 'lock')).toEqual(locked)
  // The sign-in succeeds, but too late: it began as epoch 2, after the one in `unlockedCommands`,
  // and the lock has made that 3. The refused attempt in between didn't raise it.
  signedIn.resolve({ status: 'unlocked' })
  await expect(signIn).rejects.toThrow(refusal)
})

it('lets the next window sign in while the server keeps a closed one waiting', async () => {
  const closed = {} as Sender
  // Only `closed` depends on `isTrusted`, so one window can go while the other remains.
  const { dispatch } = someCommands({ isTrustedSender: (sender) => sender !== closed || isTrusted })
  const answer = Promise.withResolvers<{ status: 'unlocked' }>()
  vault.signIn.mockReturnValueOnce(answer.promise)
  const waiting = dispatch(closed, 'signIn', { ...credentials })
  await expect(dispatch(event, 'signIn', { ...credentials })).rejects.toThrow(refusal)

  // From here on the waiting sign-in no longer counts as one, and another window may start.
  isTrusted = false
  expect(await dispatch(event, 'signIn', { ...credentials })).toEqual({ status: 'unlocked' })
  // The old sign-in has epoch 1 and the new one 2. So its answer is refused, and its cleanup must
  // not lock, or it would shut the vault that the second window has just opened.
  answer.resolve({ status: 'unlocked' })
  await expect(waiting).rejects.toThrow(refusal)
  expect(await dispatch(event, 'state')).toMatchObject({ unlocked: true })
})

it.each<[string, (dispatch: ReturnType<typeof someCommands>['dispatch']) => unknown]>([
  ['its window has gone', () => closingWindow(null)],
  ['the vault was locked', () => vault.lock()],
  [
    'the vault was locked and opened again',
    async (dispatch) => {
      // A lock through `dispatch` is let in while the list is pending, and raises the epoch as
      // well as the generation.
      await dispatch(event, 'lock')
      await aSignIn()
    },
  ],
  [
    'the vault was opened anew',
    async () => {
      // Past the dispatcher the epoch stays the same. Only the generation, 0 before and 1 after,
      // shows that this is another session.
      vault.lock()
      await aSignIn()
    },
  ],
])('drops an answer when %s', async (_what, happen) => {
  const dispatch = await unlockedCommands()
  items.list.mockImplementation(async () => {
    // Runs between the two looks that `useItems` takes at the state, before and after the items
    // have answered.
    await happen(dispatch)
    return []
  })
  await expect(dispatch(event, 'items.list')).rejects.toThrow(refusal)
})

it('works on so many commands at once, and answers the state all the same', async () => {
  const dispatch = await unlockedCommands()
  const held = Promise.withResolvers<[]>()
  items.list.mockReturnValue(held.promise)
  // 32 is the default of `maxPending`. Each call is counted before it waits, so the next list
  // finds 32 pending and is refused. A sign-in needs none pending at all.
  const lists = Array.from({ length: 32 }, () => dispatch(event, 'items.list'))
  await expect(dispatch(event, 'items.list')).rejects.toThrow(refusal)
  await expect(dispatch(event, 'signIn', { ...credentials })).rejects.toThrow(refusal)
  expect(await dispatch(event, 'state')).toMatchObject({ unlocked: true })
  held.resolve([])
  expect(await Promise.all(lists)).toEqual(Array(32).fill([]))
  // Works again because each finished command takes itself off the count.
  expect(await dispatch(event, 'items.list')).toEqual([])
})

// What a command takes

const version = { id: 'item-1', revision: 3 }
const save = { ...version, type: 'login', metadata: { username: 'ada' } }

// The limits are tried closely where they are known: a password may have 4096 characters, and 4097
// are refused. `type: undefined` counts as no type, so `readSave` takes the login's fields for
// those of an API key. 'toString' is refused because only the command table's own names count.
it.each<[string, string, unknown]>([
  ['an email without a point', 'signIn', { ...credentials, email: 'ada@example' }],
  ['an email with a space', 'signIn', { ...credentials, email: 'a da@example.org' }],
  ['no password', 'signIn', { ...credentials, password: '' }],
  ['an endless password', 'signIn', { ...credentials, password: 'p'.repeat(4097) }],
  ['a further key', 'signIn', { ...credentials, remember: true }],
  ['a code of spaces', 'completeSecondFactor', { code: '   ' }],
  ['a code with a point', 'completeSecondFactor', { code: '12.34' }],
  ['an input where none belongs', 'state', { id: 1 }],
  ['another command', 'items.decrypt', {}],
  ['an inherited name', 'toString', {}],
  ['a list', 'items.remove', [version]],
  [
    'an accessor',
    'items.remove',
    {
      id: 'item-1',
      // Gives the same 3 as `version`, so it is the accessor that is refused and not its value.
      get revision() {
        return 3
      },
    },
  ],
  ['a save without its fields', 'items.save', version],
  ['a save of a login that names no type', 'items.save', { ...save, type: undefined }],
  ['a new value of a password', 'items.save', { ...save, replaceSecret: true }],
  ['a revision without an id', 'items.save', { ...save, id: undefined, vaultId: 'personal' }],
  ['an id of the system', 'items.save', { ...save, id: '__system' }],
  ['a NUL', 'items.save', { ...save, metadata: { username: 'a\0' } }],
  ['too many passkeys', 'items.save', { ...save, metadata: { passkeys: Array(101).fill({ credentialId: 'c' }) } }],
])('refuses %s', async (_what, command, input) => {
  const dispatch = await unlockedCommands()
  // Forgets the sign-in of the setup, which would otherwise count as a call below.
  vault.signIn.mockClear()
  await expect(dispatch(event, command as 'state', input)).rejects.toThrow(refusal)
  for (const method of [vault.signIn, vault.completeSecondFactor, ...Object.values(items)]) {
    expect(method).not.toHaveBeenCalled()
  }
})

it('hands the items what it has read', async () => {
  const dispatch = await unlockedCommands()
  const passkeys = [{ credentialId: 'c', createdAt: '2024-01-01T00:00:00Z' }]
  items.save.mockResolvedValue({ status: 'cancelled' })
  expect(await dispatch(event, 'items.save', { ...save, metadata: { passkeys } })).toEqual({ status: 'cancelled' })
  const createdAt = '2024-01-01T00:00:00.000Z'
  expect(items.save).toHaveBeenCalledWith({ ...save, metadata: { passkeys: [{ credentialId: 'c', createdAt }] } })
  // The notes alone fill the bound of 60,000 bytes, so the quotes and the other fields push the
  // request over it.
  const long = { ...save, metadata: { notes: 'n'.repeat(60_000) } }
  await expect((await unlockedCommands({ maxRequestBytes: 60_000 }))(event, 'items.save', long)).rejects.toThrow(
    refusal,
  )
})

// What a command answers

const texts = { title: 'Bank', collection: '', notes: '', username: 'ada', password: 'pw', url: '', totpSecret: '' }
const login: ItemView = { ...version, vaultId: 'personal', type: 'login', ...texts, createdAt: null, updatedAt: null }
const passkey = { credentialId: 'c', rpId: '', userName: '', userDisplayName: '', createdAt: null }

it('answers an item by its known fields alone', async () => {
  const dispatch = await unlockedCommands()
  const rotation = {
    status: 'needed',
    reason: '',
    flaggedAt: null,
    lastTouchedAt: null,
    agents: ['a'],
    operations: ['USE'],
  }
  const secretHistory = [{ field: 'password', value: 'old', replacedAt: null }]
  const full: ItemView = {
    ...login,
    rotation,
    secretHistory,
    secretChangedAt: null,
    passkeys: [passkey],
    conflictOf: 'item-0',
    conflictAt: null,
  }
  // A text may be null only together with `hasProtectedMetadata`. The same null without that flag
  // is among the refused answers further down.
  const hidden: ItemView = { ...login, collection: null, hasProtectedMetadata: true }
  items.list.mockResolvedValue([{ ...full, secret: 'sk', session: {} }, hidden])
  expect(await dispatch(event, 'items.list')).toEqual([full, hidden])
})

it.each<[string, object]>([
  ['a text that is missing', { notes: undefined }],
  ['a text that was hidden without a word', { collection: null }],
  ['a NUL', { notes: '\0' }],
  ['a time with an offset', { createdAt: '2024-01-01T00:00:00+00:00' }],
  ['a hidden text of a passkey', { passkeys: [{ ...passkey, userName: null }], hasProtectedMetadata: true }],
  ['an id of the system', { id: '__system' }],
])('refuses to answer %s', async (_what, wrong) => {
  const dispatch = await unlockedCommands()
  // The first item is good: a single wrong one makes the whole list fail, rather than being left
  // out.
  items.list.mockResolvedValue([login, { ...login, ...wrong }])
  await expect(dispatch(event, 'items.list')).rejects.toThrow(refusal)
})

// The last column is `false` for a refusal, `true` for a result that is passed on as it is, and
// otherwise the answer itself. A revealed API key thus loses its `secret`.
it.each([
  ['items.list', { status: 'outcome_unknown', requiresRefresh: true }, false],
  ['items.reveal', { status: 'outcome_unknown', requiresRefresh: true }, false],
  ['items.reveal', { status: 'revealed', secret: 'sk' }, { status: 'revealed' }],
  ['items.remove', { status: 'outcome_unknown', requiresRefresh: true }, true],
  ['items.remove', { status: 'saved' }, false],
  ['items.save', { status: 'outcome_unknown', requiresRefresh: true }, true],
  ['items.save', { status: 'conflict', requiresRefresh: true }, true],
  ['items.save', { status: 'conflict', item: login, originalId: 'item-0' }, true],
  ['items.save', { status: 'conflict', item: login, originalId: '' }, false],
] as const)('%s answers %o: %o', async (command, result, answer) => {
  const dispatch = await unlockedCommands()
  items[command.slice('items.'.length) as keyof typeof items].mockResolvedValue(result)
  // Each command gets an input that it accepts, so that a refusal can only come from the result.
  const answered = dispatch(event, command, command === 'items.save' ? save : command === 'items.list' ? {} : version)
  if (answer) expect(await answered).toEqual(answer === true ? result : answer)
  else await expect(answered).rejects.toThrow(refusal)
})

it('refuses a list that is too long, and holds nobody up for it', async () => {
  const dispatch = await unlockedCommands()
  items.list.mockResolvedValue(Array(1000).fill(login))
  expect(await dispatch(event, 'items.list')).toHaveLength(1000)
  items.list.mockResolvedValue(Array(1001).fill(login))
  await expect(dispatch(event, 'items.list')).rejects.toThrow(refusal)
  // Few enough items, but too many bytes: 16 notes of 65,536 make exactly the 1,048,576 allowed,
  // and the other fields take the sum over it at the sixteenth item.
  items.list.mockResolvedValue(Array(17).fill({ ...login, notes: 'n'.repeat(65_536) }))
  await expect(dispatch(event, 'items.list')).rejects.toThrow(refusal)
})

it.each([
  [
    'a session without a lock',
    { vault: { ...aSession(), lock: undefined } as never },
    'Trusted main vault services required',
  ],
  ['no test of the sender', { isTrustedSender: undefined }, 'Trusted main vault services required'],
  ['a bound that is none', { maxPending: 0 }, 'Invalid vault command bound'],
  ['a bound out of range', { maxListItems: 10_001 }, 'Invalid vault command bound'],
])('is not made with %s', (_what, options, sentence) => {
  // Thrown while the dispatcher is being made, outside `dispatch`, so the sentence isn't replaced
  // by the common refusal.
  expect(() => someCommands(options)).toThrow(new TypeError(sentence))
})

it('never answers the value of an API key, in any form', async () => {
  const server = await startTestServer()
  try {
    const owner = await anOwner(server)
    // Only the items are real. The session is still the fake one, whose owner and generation are
    // all that the dispatcher compares.
    const dispatch = await unlockedCommands({ items: owner.items })
    const forms = Object.values(encodings)
    const answers: unknown[] = []
    let index = 0
    // Two secrets for each form, since the index goes round the forms twice.
    for (const secret of randomSecrets(forms.length * 2)) {
      const form = forms[index++ % forms.length]!
      const said = form(secret)
      const endpoint = `https://a.example/v1?key=${said}`
      const { id } = await owner.save({ type: 'api_secret', secret, title: said, service: said, notes: said, endpoint })
      const keyOf = { id, revision: 1 }
      // The arguments are awaited in order, and the order matters: the first save names revision 1
      // and makes it 2, which the second save has to name.
      answers.push(
        await dispatch(event, 'items.reveal', keyOf),
        await dispatch(event, 'items.save', { ...keyOf, metadata: { collection: said.slice(0, 40) } }),
        await dispatch(event, 'items.save', { id, revision: 2, replaceSecret: true, metadata: {} }),
        await dispatch(event, 'items.list'),
      )
      const told = textsIn(answers)
      // Looks for the secret in every form, not just the one it was stored in, so a text that was
      // re-encoded on the way would be found too.
      expect(forms.filter((encode) => told.some((text) => text.includes(encode(secret))))).toEqual([])
      answers.length = 0
    }
  } finally {
    await server.stop()
  }
})

/**
 * Gathers the strings at any depth of lists and objects. Numbers, booleans and null add nothing.
 */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []
}
