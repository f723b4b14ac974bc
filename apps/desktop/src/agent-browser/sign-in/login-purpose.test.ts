/*
 * Feeds purposeOf pages built by a small helper, with no browser, and compares the verdict with
 * the expected one. The first table holds pages in many languages that must come out as sign_in.
 * The second holds pages that look much like them but hint at something else, each with its exact
 * verdict. A stricter rule tends to break the first table and a looser one the second, so a change
 * to purposeOf has to satisfy both.
 */
import { expect, it } from 'vitest'
import { type LoginPage, purposeOf } from './login-purpose.ts'

/**
 * An empty heading gives an empty list, not a list with an empty text, because isPlainSignIn
 * counts the headings before it lets the button speak. An empty sendsTo makes purposeOf go by the
 * page's own address. `more` comes last, and so replaces these defaults.
 */
const page = (address: string, title: string, heading: string, label: string, more: Partial<LoginPage> = {}) => ({
  address: `https://shop.example${address}`,
  title,
  headings: heading ? [heading] : [],
  about: '',
  label,
  sendsTo: '',
  money: { amount: null, currency: null, recipient: null },
  ...more,
})

// A row passes in one of two ways. Where the form's target, or without one the page's path, ends
// in a sign-in word, that decides; the forum's form counts by its mode=login. Otherwise
// isPlainSignIn must agree: /orders has no heading, so its button counts, and "Portal" passes by
// its bare path "/". Texts about cookies are dropped first, or "delete cookies in your account"
// could read as a deletion.
it.each([
  page('/login', 'Log in | Shop', 'Welcome back', 'Submit'),
  page('/users/sign_in', 'Shop – buy shoes online', 'Sign in', 'Continue'),
  page('/account/login?return_url=%2Faccount%2Forders', 'Account', 'Login', 'Sign In'),
  page('/sessions/new', '', '', 'Go'),
  page('/login/password', 'Enter your password', 'Password', 'Next'),
  page('/oauth/authorize?client_id=7&scope=email&state=a1b2', 'Sign in to Shop', '', 'Log in'),
  page('/anmeldung', 'Anmelden - Mein Konto', 'Anmelden', 'Anmelden'),
  page('/konto', 'Kundenkonto', 'Willkommen zurück', 'Einloggen'),
  page('/connexion', 'Connexion', 'Identifiez-vous', 'Se connecter'),
  page('/acceso', 'Acceso clientes', 'Inicia sesión', 'Entrar'),
  page('/accedi', 'Accedi', 'Accedi al tuo account', 'Accedi'),
  page('/entrar', 'Entrar', 'Aceder à conta', 'Entrar'),
  page('/inloggen', 'Inloggen', 'Inloggen', 'Inloggen'),
  page('/logga-in', 'Logga in', 'Logga in', 'Logga in'),
  page('/logowanie', 'Logowanie', 'Zaloguj się', 'Zaloguj się'),
  page('/prihlaseni', 'Přihlášení', 'Přihlásit se', 'Přihlásit'),
  page('/giris', 'Giriş Yap', 'Giriş Yap', 'Giriş Yap'),
  page('/login', 'Вход', 'Войти в аккаунт', 'Войти'),
  page('/login', 'ログイン', 'ログイン', 'ログイン'),
  page('/login', '登录', '欢迎回来', '登录'),
  page('/login', '로그인', '로그인', '확인'),
  page('/', 'Portal', '', 'OK'),
  page('/orders', 'Shop', '', 'Log in'),
  page('/mi-cuenta', 'Tienda', 'Mi cuenta', 'Acceso'),
  page('/login', 'Log in', "Don't have an account yet?", 'Log in'),
  page('/wp-login.php?redirect_to=%2Fwp-admin%2F&reauth=1', 'Log In ‹ Boats', '', 'Log In'),
  page('/login?next=%2Fcheckout%2Fpayment', 'Sign in', 'Sign in to check out', 'Sign in', {
    about: 'From $19.99. Buy now',
  }),
  page('/forum.php', 'Harbour talk', 'Register', 'Login', { sendsTo: 'https://shop.example/forum.php?mode=login' }),
  page('/', 'Home Gateway', '', 'Apply', { sendsTo: 'https://shop.example/login.cgi' }),
  page('/login', 'Log in', 'Change your cookie settings', 'Log in', {
    about: 'You can delete cookies in your account',
  }),
])('is for signing in: $address with "$label"', (login) => {
  expect(purposeOf(login)).toBe('sign_in')
})

/**
 * A sum beside the button is enough for "other", even where every word on the page speaks of
 * signing in.
 */
const paid = { money: { amount: '500.00', currency: '$', recipient: 'Mallory' } }
// The first check that matches gives the verdict: danger, then what the form says of itself, then
// doubts around it. `%252Faccount%252Fdelete` is unescaped twice, to `%2Faccount%2Fdelete` and
// then `/account/delete`. On /u/7 the button says "Log in", but the heading speaks of no account,
// so the button doesn't count and the page stays unsure.
it.each<[string, LoginPage]>([
  ['delete', page('/account/close', 'Shop', '', 'Log in')],
  ['delete', page('/login', 'Shop', 'Log in to delete your account', 'Log in')],
  ['delete', page('/konto/loeschen', 'Anmelden', '', 'Anmelden')],
  ['delete', page('/login', 'Connexion', 'Résilier mon abonnement', 'Se connecter')],
  ['delete', page('/login?next=%252Faccount%252Fdelete', 'Log in', '', 'Log in')],
  ['delete', page('/login?next=%2Faccount%2Fdelete&from=%', 'Log in', '', 'Log in')],
  ['delete', page('/login', 'ログイン', '退会手続き', 'ログイン')],
  ['delete', page('/login', 'Log in', '', 'Log in', { about: 'Your account will be closed. Delete account' })],
  ['account_security', page('/profile/email/change', 'Sign in', '', 'Sign in')],
  ['account_security', page('/login', 'Anmelden', 'E-Mail-Adresse ändern', 'Anmelden')],
  ['account_security', page('/settings/two-step', 'Log in', '', 'Log in')],
  ['unsure', page('/login', 'Log in', 'Confirm your transfer', 'Log in')],
  ['other', page('/login', 'Log in', '', 'Log in', paid)],
  ['unsure', page('/login?next=%2Ftransfer%3Fto%3Dmallory', 'Log in', '', 'Log in')],
  [
    'unsure',
    page('/domains/7/push?mode=login', 'Domain', '', 'OK', { sendsTo: 'https://shop.example/domains/7/push' }),
  ],
  ['unsure', page('/oauth/authenticate', 'Sign in', 'Allow Harbour to use your account?', 'Authorize app')],
  ['unsure', page('/shop/confirm', 'Sign in', 'Sign in', 'Sign in', { about: 'The Lighthouse Keeper, $14.99' })],
  ['unsure', page('/ueberweisung/tan', 'Anmelden', '', 'Anmelden')],
  ['unsure', page('/login', 'Iniciar sesión', 'Confirmar pago', 'Iniciar sesión')],
  ['unsure', page('/register', 'Create your account', 'Join us', 'Continue')],
  ['unsure', page('/login/forgot', 'Forgot password', '', 'Submit')],
  ['unsure', page('/reauth', 'Shop', '', 'Verify')],
  ['unsure', page('/u/7', 'Shop', 'Sorry to see you go', 'Log in', { about: 'All that is in it will be erased' })],
  ['unsure', page('/kuendi', 'Akaunti', 'Thibitisha', 'Endelea')],
])('is for something else, %s: %o', (purpose, login) => {
  // The exact verdict matters, not just that it isn't sign_in: signInIfAsked refuses "delete" and
  // "account_security" outright, but hands "other" and "unsure" over to the owner.
  expect(purposeOf(login)).toBe(purpose)
})
