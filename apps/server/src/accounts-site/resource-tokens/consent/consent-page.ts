/**
 * The page on which a person allows or denies what a client asks for.
 *
 * Strangers wrote the values that it shows, so every value is escaped. The page runs only its own script, loads nothing
 * but its own stylesheet and can't be put into a frame.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Answer } from '../../../http/answers.ts'
import { isLoopback } from '../../../oauth/redirect-uris.ts'

interface Question {
  /** What the client calls itself. */
  name: string | null
  redirectUri: string
  resource: string
  scopes: readonly string[]
  /** Where the form sends the person's answer. */
  action: string
  csrfToken: string
}

export const CONSENT_STYLES_PATH = '/oidc/consent.css'

/**
 * Lets a press on "Allow" count only once the question has been in front for a second. Another site can bring it there
 * between the two presses of a double click. Without scripts, "Allow" stays off.
 *
 * While it waits, the button isn't disabled but only says so: otherwise it would lose the keyboard's focus.
 */
const SCRIPT = `
const allow = document.querySelector('[value=allow]')
let timer
function beginAnew() {
  clearTimeout(timer)
  allow.setAttribute('aria-disabled', 'true')
  timer = setTimeout(() => allow.removeAttribute('aria-disabled'), 1000)
}
allow.addEventListener('click', (event) => {
  if (allow.hasAttribute('aria-disabled')) event.preventDefault()
})
beginAnew()
allow.disabled = false
document.getElementById('no-scripts').remove()
addEventListener('focus', beginAnew)
addEventListener('pageshow', beginAnew)
document.addEventListener('visibilitychange', beginAnew)
`
const SCRIPT_HASH = createHash('sha256').update(SCRIPT).digest('base64')

/**
 * There is no `form-action`: Chromium would apply it to every redirect after the form, also those of the client's own
 * site, and this server doesn't know where they lead.
 */
const POLICY = `default-src 'none'; script-src 'sha256-${SCRIPT_HASH}'; style-src 'self'; img-src data:; base-uri 'none'; frame-ancestors 'none'`

/** Without it, browsers ask for /favicon.ico, which the policy forbids. */
const EMPTY_ICON = '<link rel="icon" href="data:,">'

export function consentPage({ name, redirectUri, resource, scopes, action, csrfToken }: Question): Answer {
  const redirect = new URL(redirectUri)
  const place = isLoopback(redirect) ? ' (a program on this device)' : ''
  const body = `<!doctype html>
<html lang="en">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>Allow access?</title>
  ${EMPTY_ICON}
  <link rel="stylesheet" href="${CONSENT_STYLES_PATH}">
</head>
<body>
  <main>
    <h1>Allow access?</h1>
    <p>A program wants to use your Orvane account. Anybody can give a program any name, so allow this only if you have just asked for it yourself.</p>
    <dl>
      <div><dt>Calls itself</dt><dd><bdi>${escaped(name?.trim() || 'No name given')}</bdi></dd></div>
      <div><dt>Sends you back to</dt><dd>${escaped(redirect.host + place)}</dd></div>
      <div><dt>Wants access to</dt><dd>${escaped(resource)}</dd></div>
      <div><dt>What it may do there</dt>${scopes.map((scope) => `<dd>${escaped(scope)}</dd>`).join('')}</div>
    </dl>
    <form method="post" action="${escaped(action)}">
      <input type="hidden" name="csrf" value="${escaped(csrfToken)}">
      <button name="answer" value="deny">Deny</button>
      <button name="answer" value="allow" disabled>Allow</button>
    </form>
    <p id="no-scripts">To allow this, let your browser run scripts here, and load the page again.</p>
  </main>
  <script>${SCRIPT}</script>
</body>
</html>
`
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'content-security-policy': POLICY,
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
  }
  return { status: 200, headers, cors: false, body }
}

export function consentStyles(): Answer {
  const headers = { 'content-type': 'text/css; charset=utf-8', 'cache-control': 'public, max-age=300' }
  return { status: 200, headers, cors: false, body: readFileSync(new URL('./consent.css', import.meta.url), 'utf8') }
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Escapes a value for the text of the page and for attributes in quotes. */
function escaped(value: string): string {
  return value.replace(/[&<>"']/g, (character) => ENTITIES[character]!)
}
