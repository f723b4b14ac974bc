/**
 * What a person reads when the browser brings a client's request that can't be put to them. It runs no script and loads
 * nothing.
 */
import { createHash } from 'node:crypto'
import type { Answer } from '../../../http/answers.ts'
import type { OAuthError } from '../../../oauth/oauth-error.ts'
import { UnfetchedDocument } from '../../clients/metadata-clients.ts'

/** The colours and distances are those of the web vault. */
const STYLES = `
:root { color-scheme: light dark }
* { box-sizing: border-box; margin: 0 }
body {
  display: grid; place-items: center; min-height: 100dvh; padding: 24px 16px;
  background: light-dark(#f2f2f5, #1a191e); color: light-dark(#1d1b22, #f3f2f6);
  font: 500 0.9375rem / 1.5 system-ui, sans-serif;
}
main {
  display: grid; gap: 16px; width: min(100%, 504px); padding: 40px;
  border: 12px solid light-dark(#eae9ee, #2d2b32); background: light-dark(#ffffff, #232228);
}
h1 { font-size: 1.5rem; line-height: 1.2 }
small { color: light-dark(#56545d, #bebcc5); font-size: 0.8125rem }
@media (width < 520px) {
  body { place-items: stretch; padding: 0 }
  main { align-content: center; padding: 24px 20px; border-width: 8px }
}
`
/**
 * The hash covers the exact text between the style tags, including the line breaks at both ends of
 * STYLES. The template below therefore puts STYLES there with nothing around it. One extra space
 * inside the tags would change the hash, and the browser would drop all the styles.
 */
const STYLES_HASH = createHash('sha256').update(STYLES).digest('base64')

/**
 * The policy starts from nothing and then allows two things: the one style block with this hash,
 * and images from data: addresses, which the empty icon in the page needs. A script or an outside
 * file added to the page would stay blocked until the policy names it.
 */
const HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy': `default-src 'none'; style-src 'sha256-${STYLES_HASH}'; img-src data:; base-uri 'none'; frame-ancestors 'none'`,
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
}

/** Descriptions of refusals are the server's own texts, so nothing in them needs to be escaped. */
export function refusalPage(refusal: OAuthError): Answer {
  const body = `<!doctype html>
<html lang="en">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>Can't connect · Orvane Tavra</title>
  <link rel="icon" href="data:,">
  <style>${STYLES}</style>
</head>
<body>
  <main>
    <h1>Can't connect</h1>
    <p>${adviceFor(refusal)}</p>
    <p>Nothing has been connected. You can close this tab.</p>
    <small>What the app's maker may want to know: ${refusal.message}</small>
  </main>
</body>
</html>
`
  return { status: refusal.status, headers: HEADERS, cors: false, body }
}

function adviceFor(refusal: OAuthError): string {
  // Tested by class before the code is looked at, so a document that couldn't be fetched gets this
  // advice whatever code it carries.
  if (refusal instanceof UnfetchedDocument) {
    return "Your vault's server has to read on the app's website which app is asking, and couldn't. Check that the server can reach the internet, and connect the app again."
  }
  // clientOf in the consent throws this code when neither the stored clients nor the request
  // itself yields a client.
  if (refusal.code === 'unauthorized_client') {
    return "Your vault doesn't know this app, or has forgotten it. Remove your vault in the app's settings, and add it again."
  }
  // Everything else ends here, for example a redirect that the client hasn't registered.
  return 'The app has sent a request that your vault has to refuse. Update the app, and connect it again.'
}
