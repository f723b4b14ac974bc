/** Short keys, passwords made of words, and keys whose name stands elsewhere or is misleading. */
import type { KeyPage } from './keys.ts'

export const KEYS_BESIDE_NAMES: KeyPage[] = [
  {
    name: 'a short key after two sentences',
    path: '/api',
    secrets: ['Zx81mNqP0oLkJ2vB'],
    readable: ['Keep it safe. You won’t see it again.'],
    html: `<h1>API key created</h1><p>Keep it safe. You won’t see it again.</p><pre>Zx81mNqP0oLkJ2vB</pre>`,
  },
  {
    name: 'a short key in a toast',
    path: '/api',
    secrets: ['Zx81mNqP0oLkJ2vB'],
    readable: ['Integration', 'Copy it now!'],
    html: `<h1>Integration</h1><div role="alert">Your key was created. Copy it now! Zx81mNqP0oLkJ2vB</div>`,
  },
  {
    name: 'a key that the label of its copy button repeats',
    path: '/keys',
    secrets: ['Zx81mNqP0oLkJ2vB', 'ak_live_Zx81mNqP0oLkJ2'],
    readable: ['Created 3 Jan'],
    reveals: ['Copy [hidden]'],
    html: `<title>API keys</title><h1>API keys</h1><code>Zx81mNqP0oLkJ2vB</code>
<button aria-label="Copy Zx81mNqP0oLkJ2vB">⧉</button>
<button aria-label="Copy ak_live_Zx81mNqP0oLkJ2" title="ak_live_Zx81mNqP0oLkJ2">Copy</button><p>Created 3 Jan</p>`,
  },
  {
    name: 'cards with the value above its label',
    path: '/integration',
    secrets: ['Zx81mNqP0oLkJ2vBq7TyW3Rd5FgH', 'h7Gk29Lq'],
    readable: ['EU', 'Region', 'API key', '48,151'],
    html: `<h1>Integration</h1><div><div><b>Zx81mNqP0oLkJ2vBq7TyW3Rd5FgH</b></div><small>API key</small></div>
<div><div><b>48,151</b></div><small>Calls today</small></div>
<div><div><b>h7Gk29Lq</b></div><small>Webhook secret</small></div><div><div><b>EU</b></div><small>Region</small></div>`,
  },
  {
    name: 'a key that somebody has named after an order',
    path: '/integrations',
    secrets: ['9f3c1ab27de44c0b8a6f5e2d1c0b9a87', 'da39a3ee5e6b4b0d3255bfef95601890'],
    readable: ['Your keys', 'Order number', 'Last used'],
    html: `<h1>Your keys</h1><ul><li>Order number <code>9f3c1ab27de44c0b8a6f5e2d1c0b9a87</code>
<li>Commit <code>da39a3ee5e6b4b0d3255bfef95601890</code> Last used today</ul>`,
  },
  {
    name: 'a short key far below its heading',
    path: '/till',
    secrets: ['h7Gk29Lq'],
    readable: ['Printer support needs firmware 4.', 'Never share it.'],
    html: `<h1>Integration</h1><h2>API key</h2><p>Use this in your till, the printer and anywhere else. Printer support needs firmware 4.</p>
<p>Never share it.</p><div><div><p>h7Gk29Lq</p></div></div>`,
  },
  {
    name: 'an access key in Lithuanian',
    path: '/nustatymai',
    secrets: ['Zx81mNqP0oLkJ2vBq7Ty'],
    readable: ['Prieigos raktas', 'Sukurta šiandien'],
    html: `<!doctype html><html lang="lt"><h1>Prieigos raktas</h1><p>Zx81mNqP0oLkJ2vBq7Ty</p><p>Sukurta šiandien</p>`,
  },
  {
    name: 'two keys in Georgian, one of them in hexadecimal',
    path: '/integracia',
    secrets: ['9f3c1ab27de44c0b8a6f5e2d1c0b9a87', 'k8Xw2LrT5vBn8Kd3'],
    readable: ['შეკვეთები', 'შექმნილია დღეს'],
    html: `<!doctype html><html lang="ka"><h1>API</h1><nav><a href="/o">შეკვეთები</a></nav><p>გასაღები</p>
<p>k8Xw2LrT5vBn8Kd3</p><p>საიდუმლო: 9f3c1ab27de44c0b8a6f5e2d1c0b9a87</p><p>შექმნილია დღეს</p>`,
  },
  {
    name: 'an app password in a Catalan message',
    path: '/missatges/8',
    secrets: ['wqzn-ktrb-yxcf-mplh'],
    readable: ['Hola Ada', 'Fins aviat'],
    html: `<!doctype html><html lang="ca"><h1>La teva contrasenya d’aplicació</h1><p>Hola Ada,</p><p>wqzn-ktrb-yxcf-mplh</p>
<p>Fins aviat</p>`,
  },
  {
    name: 'a link for a new password in a message',
    path: '/inbox/5',
    secrets: ['Jf82kLq0ZmX1'],
    readable: ['Hi Ada, follow this link:'],
    html: `<h1>Reset your password</h1><p>Hi Ada, follow this link:</p>
<a href="/reset/Jf82kLq0ZmX1">https://shop.example/reset/Jf82kLq0ZmX1</a>`,
  },
  {
    name: 'passwords of words in a list of terms',
    path: '/router',
    secrets: ['orange-tiger-lamp', 'correct horse battery staple'],
    readable: ['Guest network', 'Channel', 'auto'],
    html: `<h1>Router</h1><p>Guest network</p><dl><dt>Wi-Fi password<dd>orange-tiger-lamp<dt>Admin passphrase
<dd>correct horse battery staple<dt>Channel<dd>auto</dl>`,
  },
  {
    name: 'passwords of words in tables',
    path: '/house',
    secrets: ['orange-tiger-lamp', 'seaside', 'old harbour wall'],
    readable: ['Kitchen', 'Check-out', 'eleven', 'Ground floor', 'North'],
    html: `<h1>The house</h1><table><tr><td>Wi-Fi password<td>orange-tiger-lamp<tr><td>Check-out<td>eleven</table>
<table><tr><th>Room<th>Password<th>Where<tr><td>Kitchen<td>seaside<td>Ground floor
<tr><td>Attic<td>old harbour wall<td>North</table>`,
  },
  {
    name: 'passwords of words after a bold name',
    path: '/gast',
    secrets: ['seaside', 'orange-tiger-lamp'],
    readable: ['Network', 'Harbour Guest', 'Ask at the desk', 'must have eight letters.'],
    html: `<h1>Welcome</h1><p><b>Network</b> Harbour Guest</p><p><b>Password</b> seaside</p>
<p><strong>Contrasenya</strong> <span>orange-tiger-lamp</span></p><p>Ask at the desk for more.</p>
<p><b>Your new password</b> must have eight letters.</p>`,
  },
  {
    name: 'variables in a table, and a password below a heading',
    path: '/environment',
    secrets: ['tangerine', 'p9Vt3LmQ7xRz2KcY', 'sunny-otter'],
    readable: ['NODE_ENV', 'production', 'Blue House'],
    html: `<h1>Environment</h1><table><tr><th>Name<th>Value<tr><td>NODE_ENV<td>production<tr><td>SESSION_SECRET
<td>p9Vt3LmQ7xRz2KcY<tr><td>DB_PASSWORD<td>tangerine</table><h3>Network</h3><p>Blue House</p><h3>Wi-Fi password</h3>
<p>sunny-otter</p>`,
  },
]
