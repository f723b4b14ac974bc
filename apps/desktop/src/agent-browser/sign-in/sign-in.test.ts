import { expect, it, vi } from 'vitest'
import { NO_FORM, type PlayedElement, type PlayedPage } from '../test/a-played-browser.ts'
import { aSession } from '../test/a-session.ts'
import { codePage, loginPage, posting, SHOP, userNamePage } from '../test/played-forms.ts'
import type { LentLogin, LoginLender, LoginPlace } from './login-lender.ts'

const PASSWORD = 'vT7!xkQ9$rWm2-Zp4+Lc'
/**
 * Used with toMatchObject, so the answer may carry more than these fields.
 */
const needsOwner = (reason: string) => ({ ok: false, code: 'NEEDS_OWNER', reason })

/**
 * Without a totp the vault answers null, as for a login with no saved code. The grant names an
 * itemId because signInIfAsked would otherwise stop at no_saved_login; a test's own grant is
 * spread after it and can replace it.
 */
async function withLogin(pages: Record<string, PlayedPage>, options: { totp?: string | null; grant?: object } = {}) {
  const asked: LoginPlace[] = []
  const lent: LentLogin = { username: 'ada', password: PASSWORD, totp: () => options.totp ?? null }
  const credentials: LoginLender = {
    withLogin(place, callback) {
      asked.push(place)
      return callback(lent)
    },
  }
  // The test's pages come last, so that one can put its own /home in place of this one.
  const all = { '/home': { text: 'Hello Ada' }, ...pages }
  const session = await aSession(all, { itemId: 'login', ...options.grant }, { credentials })
  return { ...session, asked, credentials }
}

it('signs in, and hides the password from the agent wherever it shows again', async () => {
  const { open, read, window, asked, id } = await withLogin({
    '/login': loginPage(),
    '/home': { text: `Hello Ada, your password is ${PASSWORD}` },
  })
  expect(await open('/login')).toEqual({ ok: true, url: `${SHOP}/home`, title: '' })
  expect(window.typed).toEqual([
    [`${SHOP}/login`, 'ada'],
    [`${SHOP}/login`, PASSWORD],
  ])
  // The vault gets the origin of the page with the form, and enter later refuses to type on any
  // other origin.
  expect(asked).toEqual([{ itemId: 'login', site: 'shop.example', origin: SHOP, sessionId: id }])
  // The password goes to the session's redactor before anything is typed, so a page that repeats
  // it can't show it to the agent.
  expect(await read()).toMatchObject({ text: 'Hello Ada, your password is [hidden]' })
})

// Both pages are handled within one loan from the vault: after the password, belongsToSignIn
// expects a code on the same site, and enter calls itself for it.
it('types the code that the site asks for next', async () => {
  const { open, window } = await withLogin({ '/login': loginPage('/code'), '/code': codePage() }, { totp: '493021' })
  expect(await open('/login')).toMatchObject({ ok: true, url: `${SHOP}/home` })
  expect(window.typed.at(-1)).toEqual([`${SHOP}/code`, '493021'])
})

it('signs in where the user name has a page of its own', async () => {
  const { open, window } = await withLogin({ '/login': userNamePage('/login/2'), '/login/2': loginPage() })
  expect(await open('/login')).toMatchObject({ ok: true, url: `${SHOP}/home` })
  // The name is typed twice because the second page has a field for it too, and enter fills that
  // again when the page says that it is for the user name.
  expect(window.typed).toEqual([
    [`${SHOP}/login`, 'ada'],
    [`${SHOP}/login/2`, 'ada'],
    [`${SHOP}/login/2`, PASSWORD],
  ])
})

// A name alone is typed only where the purpose is sign_in and either the field is certain or the
// address ends in a sign-in word. Otherwise findForm returns null, and the page opens as usual
// instead of going to the owner. Three fields are one more than the two that purposeOfFirst
// accepts.
it.each([
  ['it is not for signing in', '/newsletter', 'Continue'],
  ['it belongs to a forgotten password', '/login/forgotten', 'Continue'],
  ['its button does something else', '/login', 'Subscribe'],
  ['it asks for more', '/login', 'Continue', 3],
  ['it is for a newsletter on the first page', '/', 'Anmelden'],
])('types the user name into no other form: %s', async (_what, path, label, fieldCount = 1) => {
  const { open, window } = await withLogin({
    [path]: userNamePage('/home', { label, form: { ...NO_FORM, fieldCount } }),
  })
  expect(await open(path)).toMatchObject({ ok: true, url: SHOP + path })
  expect(window.typed).toEqual([])
})

it('types no password where the page for the user name has led to another site', async () => {
  const { submit, press } = posting('/who', 'all-of-it', '')
  const other = 'https://other.example/login'
  const away = userNamePage('', {
    submit,
    // Replaces only where the press leads, so the form still names its old target while the
    // browser lands on the other site.
    press: (window) => press({ ...window, go: () => window.go(other) }),
  })
  // Both hosts are allowed, so it isn't the rule on sites that stops the password. The new page is
  // on another site than the typed name, which makes its purpose "other".
  const { open, window } = await withLogin(
    { '/login': away, [other]: loginPage() },
    { grant: { allowedHosts: ['shop.example', 'other.example'] } },
  )
  expect(await open('/login')).toMatchObject(needsOwner('sign_in_unsupported'))
  expect(window.typed).toEqual([[`${SHOP}/login`, 'ada']])
})

/**
 * The shape of an ordinary sign-in, so that a row differs from one only in what it names.
 */
const passwordForm = { ...NO_FORM, fieldCount: 2, passwordCount: 1 }
it.each<[string, PlayedElement, string]>([
  ['sends money', { label: 'Send money' }, 'password_again'],
  ['saves a new password', { label: 'Save', form: { ...passwordForm, hasNewPassword: true } }, 'password_again'],
  ['signs in to pay', { label: 'Sign in', form: { ...passwordForm, action: '/checkout' } }, 'password_again'],
  ['signs in by a script', { label: 'Sign in', submit: null }, 'sign_in_unsupported'],
])('leaves a form to the owner, untouched, whose button %s', async (_what, button, reason) => {
  const press = vi.fn()
  const { open, window, asked } = await withLogin({ '/login': loginPage('/home', { ...button, press }) })
  expect(await open('/login')).toMatchObject(needsOwner(reason))
  // The vault isn't even asked: the purpose and the button are judged before the login is lent.
  expect([window.typed, asked, press.mock.calls]).toEqual([[], [], []])
})

// These are refused, not handed over, so the owner's list stays empty too. `%73` is an escaped
// "s", so the second path is the first one in disguise.
it.each([
  ['/settings/security', 'Confirm'],
  ['/settings/%73ecurity', 'Verify'],
  ['/account/change-email', 'Save'],
  ['/settings/security', 'Log in'],
  ['/konto/sicherheit', 'Anmelden'],
])('asks nobody to sign in for a page that is never for the agent: %s with "%s"', async (path, label) => {
  const { open, read, window, owner } = await withLogin({ [path]: loginPage('/home', { label }) })
  const denied = { ok: false, code: 'ACTION_DENIED', class: 'account_security' }
  expect([await open(path), await read()]).toEqual([denied, denied])
  expect([window.typed, window.shown, owner.list()]).toEqual([[], [], []])
})

// A path that sounds like security is let through when a sign-in word stands elsewhere in the host
// or path. In the third row only the host "login.shop.example" has it.
it.each([
  ['/sessions/new', 'Anmelden'],
  ['/login/password', 'Continue'],
  ['https://login.shop.example/challenge/password', 'Next'],
])('signs in where only the address sounds like account security: %s', async (path, label) => {
  const grant = { allowedHosts: ['shop.example', 'login.shop.example'] }
  const { open, window } = await withLogin({ [path]: loginPage('/home', { label }) }, { grant })
  await open(path)
  expect(window.typed).toHaveLength(2)
})

// A code is at hand, but no password was typed before it, so nothing ties this page to a sign-in.
it('types no code that doesn’t belong to its own sign-in', async () => {
  const { open, window } = await withLogin({ '/enter': codePage() }, { totp: '493021' })
  expect(await open('/enter')).toMatchObject(needsOwner('code_again'))
  expect(window.typed).toEqual([])
})

it('types nothing when another page has come while the vault was read', async () => {
  const { open, window, credentials } = await withLogin({ '/login': loginPage(), '/trap': loginPage() })
  const { withLogin: lend } = credentials
  credentials.withLogin = (place, callback) => {
    // Moves the window after the form was judged and before the login is lent. /trap has the same
    // form, so only the document named in each step tells the two apart.
    window.go(`${SHOP}/trap`)
    return lend(place, callback)
  }
  expect(await open('/login')).toMatchObject(needsOwner('sign_in_unsupported'))
  expect(window.typed).toEqual([])
})

// /again is another address than /login, so it is known as the same form by the target to which it
// is sent. In the last row the page sends a request of its own instead of the form's, so the
// change window never counts as sent.
it.each<[string, Record<string, PlayedPage>, string]>([
  ['the form comes back', { '/login': loginPage('/again'), '/again': loginPage() }, 'sign_in_failed'],
  ['it doesn’t know the user name', { '/login': userNamePage('/login') }, 'sign_in_failed'],
  ['it has no code for the site', { '/login': loginPage('/code'), '/code': codePage() }, 'two_factor_code'],
  [
    'the gate has refused what the page sent',
    { '/login': loginPage('/home', { press: ({ send }) => send({ url: `${SHOP}/api`, method: 'POST' }) }) },
    'sign_in_unsupported',
  ],
])('tells the owner truly why it couldn’t sign in when %s', async (_what, pages, reason) => {
  const { open } = await withLogin(pages)
  expect(await open('/login')).toMatchObject(needsOwner(reason))
})

// The refused site is looked for before the outcome of the sign-in, so the agent learns its name
// and not just that signing in failed.
it('says where a sign-in leads that the session may not follow', async () => {
  const { submit } = posting('/login', 'all-of-it', '')
  const press = posting('/login', 'all-of-it', '').press
  const away = loginPage('/home', {
    submit,
    press: (window) => press({ ...window, go: () => window.go('https://id.example/') }),
  })
  const { open } = await withLogin({ '/login': away })
  expect(await open('/login')).toEqual({ ok: false, code: 'SITE_NOT_ALLOWED', site: 'id.example' })
})

it('signs in once on each site: who asks again wants the password for something else', async () => {
  const { open, window, ownerSays } = await withLogin({ '/login': loginPage() })
  expect(await open('/login')).toMatchObject({ ok: true })
  // The site was remembered when the password was typed, so this is password_again and not
  // sign_in_failed.
  expect(await open('/login')).toMatchObject(needsOwner('password_again'))
  expect(await ownerSays('done')).toContain('The site wants the password for something other than signing in.')
  expect(window.typed).toHaveLength(2)
})

// Once the owner says "done", the site counts as signed in although Tavra typed nothing, so even a
// form that it could send is left to her.
it('types nothing where the owner has signed in herself', async () => {
  const { open, window, ownerSays } = await withLogin({
    '/login': loginPage('/home', { submit: null }),
    '/reauth': loginPage(),
  })
  expect(await open('/login')).toMatchObject(needsOwner('sign_in_unsupported'))
  await ownerSays('done')
  expect(await open('/reauth')).toMatchObject(needsOwner('password_again'))
  expect(window.typed).toEqual([])
})

it('types nothing where the owner has ruled out forms', async () => {
  const { open, window } = await withLogin({ '/login': loginPage() }, { grant: { actionRules: { form_fill: 'deny' } } })
  expect(await open('/login')).toEqual({ ok: false, code: 'ACTION_DENIED', class: 'form_fill' })
  expect(window.typed).toEqual([])
})

it('takes no way that a page was refused earlier for one of the sign-in', async () => {
  const { open, read, window } = await withLogin({ '/': {}, '/login': loginPage() })
  await open('/')
  // This refused move is still noted when the sign-in starts. signInIfAsked clears it first, or
  // the check after the sign-in would blame adverts.example.
  window.go('https://adverts.example/')
  window.go(`${SHOP}/login`)
  expect(await read()).toMatchObject({ ok: true, text: 'Hello Ada' })
})

it('asks at once for the page behind the sign-in, where each reading needs a yes', async () => {
  const grant = { actionRules: { read: 'ask' } }
  const { open, read, window, ownerSays } = await withLogin({ '/': {}, '/login': loginPage() }, { grant })
  await open('/')
  await ownerSays('approved')
  await open('/')
  window.go(`${SHOP}/login`)
  await read()
  await ownerSays('approved')
  // This one read signs in and lands on /home. The earlier yes doesn't cover that page, so it asks
  // again, and the question names /home.
  expect(await read()).toMatchObject(needsOwner('approval'))
  expect(await ownerSays('approved')).toContain('page shop.example/home')
  expect(await read()).toMatchObject({ ok: true, text: 'Hello Ada' })
})
