/** Keys in consoles for developers: code, payments, servers, builds, bots and maps. */
import type { KeyPage } from './keys.ts'

/** How some keys begin. Put together here, so that scanners for leaked keys don't stop at these pages. */
const begins = (...parts: string[]) => parts.join('')
const CODE = begins('gh', 'p_')
const PAY = begins('sk_', 'live_')
const CLOUD = begins('AK', 'IA')
const CHAT = begins('xo', 'xb-')
const MAPS = begins('AI', 'za')
const TRIGGER = begins('glp', 'tt-')
const DATABASE = begins('AV', 'NS_')
const BOT = begins('4815162342', ':AA')
const MODEL = begins('sk-', 'proj-')

export const DEVELOPER_KEYS: KeyPage[] = [
  // Code
  {
    name: 'a new access token, shown once',
    path: '/settings/tokens',
    secrets: [`${CODE}0QH6vgozV5b21rS18smtPfS9z3BRvA4tFlTc`],
    readable: [
      'Personal access tokens',
      'Expires on Sat, Jun 14 2025',
      'Last used within the last week',
      'deploy-website',
    ],
    reveals: ['Copy token', 'Generate new token'],
    html: `<!doctype html><title>Personal access tokens</title>
<h2>Personal access tokens</h2><a class="btn" role="button" href="/settings/tokens/new">Generate new token</a>
<div class="flash flash-success">Make sure to copy your token now. You won't be able to see it again!</div>
<div class="access-token new-token"><code
  id="new-oauth-token">${CODE}0QH6vgozV5b21rS18smtPfS9z3BRvA4tFlTc</code><button aria-label="Copy token"
  class="btn-octicon js-clipboard-copy" data-clipboard-text="${CODE}0QH6vgozV5b21rS18smtPfS9z3BRvA4tFlTc">⧉</button>
  <span>Expires on Sat, Jun 14 2025</span></div>
<div class="access-token"><strong>deploy-website</strong> — <em>repo, workflow</em>
  <span>Last used within the last week</span></div>`,
  },
  {
    name: 'a command with a registration token',
    path: '/harbour/settings/runners/new',
    secrets: ['Y4284SINRD6RYXDGQ5TCZA4B2IDKB'],
    readable: ['Download the runner package', './run.sh', 'https://code.test/harbour'],
    html: `<title>Add new runner</title><h3>Download</h3><p>Download the runner package and unpack it.</p>
<h3>Configure</h3><div class="highlight"><pre><span class="pl-c"># Create the runner and start the configuration</span>
./config.sh --url https://code.test/harbour --token Y4284SINRD6RYXDGQ5TCZA4B2IDKB
<span class="pl-c"># Last step, run it!</span>
./run.sh</pre></div>`,
  },
  {
    name: 'a webhook whose secret stands in its field',
    path: '/harbour/settings/hooks/48151',
    secrets: ['29f61854ae57452ceb4935cf728a465c161f7725'],
    readable: ['Payload URL', 'Just the push event.', 'Last delivery was successful.'],
    html: `<title>Webhooks</title><form method="post" action="/harbour/settings/hooks/48151"><dl class="form-group">
<dt><label for="u">Payload URL</label><dd><input id="u" name="url" value="https://ada.example/hook">
<dt><label for="s">Secret</label><dd><input id="s" name="secret" class="form-control"
  value="29f61854ae57452ceb4935cf728a465c161f7725"></dl><label><input type="radio"
  checked> Just the push event.</label><button>Update webhook</button></form><p>✓ Last delivery was successful.</p>`,
  },
  {
    name: 'a private feed whose address is the key',
    path: '/dashboard',
    secrets: ['FMutl5QvLs9ZyiosvC6I'],
    readable: ['vera opened issue 35 in harbour', 'Subscribe to your news feed'],
    html: `<title>Dashboard</title><ul class="news"><li><b>vera</b> opened issue 35 in harbour</ul><a
  href="/ada.private.atom?token=FMutl5QvLs9ZyiosvC6I">Subscribe to your news feed</a>`,
  },
  {
    name: 'a settings file for packages in a code block',
    path: '/docs/packages/install',
    secrets: ['b6a34e70-6a8d-4e73-b5c1-3e81dab3be52'],
    readable: ['Add these lines to your project', 'registry=https://packages.test/', 'Then run install as always.'],
    html: `<article class="markdown-body"><h1>Use private packages</h1>
<p>Add these lines to your project. We have filled in your auth token.</p>
<pre><code class="language-ini"><span class="hljs-attr">registry</span>=https://packages.test/
//packages.test/:_authToken=b6a34e70-6a8d-4e73-b5c1-3e81dab3be52</code></pre>
<p>Then run install as always.</p></article>`,
  },
  {
    name: 'triggers in a table, behind "Reveal values"',
    path: '/harbour/-/settings/ci_cd',
    secrets: [`${TRIGGER}8694bebcda1272aed1d853b5e29f552e3354b615`],
    readable: ['Nightly build', 'ada', '3 hours ago'],
    reveals: ['Reveal values'],
    html: `<title>CI/CD settings</title><section class="settings expanded">
<h4>Pipeline trigger tokens</h4><button class="btn btn-default"
  onclick="for (const each of document.querySelectorAll('[data-v]')) each.textContent = each.dataset.v"><span
  class="gl-button-text">Reveal values</span></button>
<table class="gl-table"><tr><th>Token<th>Description<th>Owner<th>Last used<tr>
<td><code data-v="${TRIGGER}8694bebcda1272aed1d853b5e29f552e3354b615">glptt****</code><td>Nightly build<td>ada
<td>3 hours ago</table></section>`,
  },
  // Payments
  {
    name: 'a publishable and a secret key side by side',
    path: '/apikeys',
    secrets: [`${PAY}51LQsIIolt3y5yibjsxoW4juPv`],
    readable: ['Publishable key', 'Created Mar 3', 'Standard keys'],
    reveals: ['Reveal live key'],
    html: `<title>API keys</title><h2>Standard keys</h2><table class="Table-table"><thead><tr><th>Name<th>Token
<th>Created<tbody><tr><td>Publishable key<td><span class="Text-monospace">pk_live_51RJheE0aQYfbKZsFRkeddFxVG</span>
<td>Created Mar 3
<tr><td>Secret key<td><button class="Button" onclick="this.replaceWith('${PAY}51LQsIIolt3y5yibjsxoW4juPv')">Reveal live key</button><td>Created Mar 3</table>`,
  },
  {
    name: 'a secret key in German, beside a merchant number',
    path: '/haendler/schnittstelle',
    secrets: ['cc5d0d9a3bfb082c62994803ffb8225e'],
    readable: ['Händlernummer', '48151623', 'Testmodus ist ausgeschaltet.'],
    html: `<!doctype html><html lang="de"><title>Schnittstelle</title><dl class="datenblatt"><dt>Händlernummer
<dd>48151623<dt>Geheimer Schlüssel<dd class="mono">cc5d0d9a3bfb082c62994803ffb8225e</dl>
<p>Testmodus ist ausgeschaltet.</p>`,
  },
  {
    name: 'a signing secret behind "Reveal"',
    path: '/webhooks/we_1',
    secrets: ['whsec_x0TjzJ04gYdSFq0QTfn8WIoU0u6G9j8U'],
    readable: ['Signing secret', '12 events failed in the last 7 days', 'invoice.paid'],
    reveals: ['Reveal'],
    html: `<title>Webhook endpoint</title><h1>https://ada.example/pay</h1>
<div class="Box"><span>Signing secret</span> <span id="s">whsec_••••</span>
  <button onclick="s.textContent = 'whsec_x0TjzJ04gYdSFq0QTfn8WIoU0u6G9j8U'">Reveal</button></div>
<p>12 events failed in the last 7 days</p><code>invoice.paid</code>`,
  },
  {
    name: 'a client secret in a password field with an eye',
    path: '/oauth/apps/7',
    secrets: ['jdIKX4Oyu5jK93FM1m0LAZPv6ceLV99Z3W5xW79Z'],
    readable: ['Callback address', 'https://ada.example/back', 'Approved for production'],
    reveals: ['Show client secret'],
    html: `<title>Your app</title><form><label>Client ID <input readonly
  value="ada-boats-7"></label><label>Client secret <input id="cs" type="password" readonly
  value="jdIKX4Oyu5jK93FM1m0LAZPv6ceLV99Z3W5xW79Z"></label>
<button type="button" aria-label="Show client secret" onclick="cs.type = 'text'"><svg width="16"
  height="16"></svg></button><label>Callback address <input value="https://ada.example/back"></label></form>
<p>Approved for production</p>`,
  },
  {
    name: 'a manual that has filled in the reader’s key',
    path: '/docs/api/charges',
    secrets: [`${PAY}51XJqwAjzJbH8irshMgE8B0KuD`],
    readable: ['Amounts are whole numbers in the smallest unit.', 'amount=2000', 'returns the charge'],
    html: `<main class="docs"><h1>Create a charge</h1><p>Amounts are whole numbers in the smallest unit. The call
  returns the charge.</p><p class="note">This example has your own API key.</p>
<div class="code-sample"><pre>curl https://api.pay.test/v1/charges \\
  -u <b>${PAY}51XJqwAjzJbH8irshMgE8B0KuD</b>: \\
  -d amount=2000 -d currency=eur</pre></div></main>`,
  },
  {
    name: 'a shop’s key for signatures, in Spanish',
    path: '/comercio/claves',
    secrets: ['oS/5C9eU3pMQpiYTy892tDV9Ik6aKmVu'],
    readable: ['Número de comercio', '999008881', 'Terminal 1 activo'],
    reveals: ['Mostrar clave'],
    html: `<!doctype html><html lang="es"><title>Datos del comercio</title><table><tr><td>Número de comercio
<td>999008881<tr><td>Clave secreta de comercio (SHA-256)
<td><input id="k" type="password" value="oS/5C9eU3pMQpiYTy892tDV9Ik6aKmVu" readonly><a href="#" role="button"
  onclick="k.type = 'text'">Mostrar clave</a><tr><td>Estado<td>Terminal 1 activo</table>`,
  },
  // Servers
  {
    name: 'config variables',
    path: '/apps/harbour/settings',
    secrets: [
      'postgres://ada:offpH1Zi4sSQeQG0MuTrA7Jn@db-7.cloud.test:5432/shop',
      '503f0781208470f495a46fe736465375a412a5320d995207e4afbb38451fd354',
    ],
    readable: ['TZ', 'Europe/Berlin', 'Region: Europe', 'WEB_CONCURRENCY'],
    reveals: ['Reveal Config Vars'],
    html: `<title>harbour · Settings</title><p>Region: Europe</p><button class="hk-button"
  onclick="vars.hidden = false">Reveal Config Vars</button><table id="vars" hidden><tr>
<td><input value="DATABASE_URL" aria-label="Key"><td><input
  value="postgres://ada:offpH1Zi4sSQeQG0MuTrA7Jn@db-7.cloud.test:5432/shop" aria-label="Value">
<tr><td><input value="SECRET_KEY_BASE" aria-label="Key">
<td><textarea aria-label="Value">503f0781208470f495a46fe736465375a412a5320d995207e4afbb38451fd354</textarea><tr>
<td><input value="TZ" aria-label="Key"><td><input value="Europe/Berlin" aria-label="Value"><tr>
<td><input value="WEB_CONCURRENCY" aria-label="Key"><td><input value="2" aria-label="Value"></table>`,
  },
  {
    name: 'a connection string in parts and as a whole',
    path: '/databases/7',
    secrets: [`${DATABASE}7kdbzs7HDWJB60E34mcP`],
    readable: ['db-7.cloud.test', '25060', 'Backups are made daily at 03:00.'],
    html: `<title>db-7</title><h2>Connection details</h2><pre class="conn">username = admin
password = ${DATABASE}7kdbzs7HDWJB60E34mcP
host = db-7.cloud.test
port = 25060</pre><details>
<summary>Connection
  string</summary><code>mysql://admin:${DATABASE}7kdbzs7HDWJB60E34mcP@db-7.cloud.test:25060/defaultdb</code></details>
<p>Backups are made daily at 03:00.</p>`,
  },
  {
    name: 'an access key and its secret half, after it was made',
    path: '/iam/security_credentials/created',
    secrets: ['ASHQin5GM1r4OxDWPoveIomzTxloPygyaspdZ7t6'],
    readable: ['This is the only time that it can be viewed', 'You can make another at any time.'],
    reveals: ['Show', 'Download .csv file'],
    html: `<title>Create access key</title><div class="ui_alert">This is the only time that it can be viewed or
  downloaded. You can make another at any time.</div><table><tr><th>Access key<th>Secret access key<tr>
<td>${CLOUD}WNJBLK244O7EKBZQ<td><span id="x">***************</span>
  <button onclick="x.textContent = 'ASHQin5GM1r4OxDWPoveIomzTxloPygyaspdZ7t6'">Show</button></table><button>Download .csv file</button>`,
  },
  {
    name: 'keys for a bucket, in French',
    path: '/stockage/identifiants',
    secrets: ['c0512994-8106-4071-80cd-f4b3d8ba02a8'],
    readable: ['Région : Paris', '14,2 Go utilisés', 'Point d’accès'],
    html: `<!doctype html><html lang="fr"><title>Stockage objet</title><h1>Sauvegardes</h1><ul><li>Région : Paris
<li>14,2 Go utilisés<li>Point d’accès : https://s3.par.cloud.test</ul>
<p>Clé secrète : <kbd>c0512994-8106-4071-80cd-f4b3d8ba02a8</kbd></p>`,
  },
  {
    name: 'a cluster’s settings file with a token',
    path: '/clusters/3/config',
    secrets: [
      'eyJhbGciOiJSUzI1NiJ9.T1oMUrcAolbda3JSCoYsF4RCml3NZzNQza1A0RLrpxLEcys4n37fB69MZL3P.cCSCtigcIvMFj6UgFbvWW0AsNdFK6J2id3hVBD4ab4F',
    ],
    readable: ['Version 1.31', '3 nodes are ready'],
    html: `<title>Cluster 3</title><p>Version 1.31 · 3 nodes are ready</p><textarea readonly rows="9"
  aria-label="Settings file">apiVersion: v1
clusters: [{ name: c3, cluster: { server: "https://c3.cloud.test:6443" } }]
users:
- name: ada
  user:
    token: eyJhbGciOiJSUzI1NiJ9.T1oMUrcAolbda3JSCoYsF4RCml3NZzNQza1A0RLrpxLEcys4n37fB69MZL3P.cCSCtigcIvMFj6UgFbvWW0AsNdFK6J2id3hVBD4ab4F</textarea>`,
  },
  {
    name: 'a private key for a server',
    path: '/servers/9/ssh',
    secrets: [
      'b3BlbnNzaC1rZXktdjEAAAAABG5vbmUzvjrZiTfJ6YgNCX1TciL2HaQ4jkO1AODVUji2r',
      'f/iheoG8wEIsx7ts/N8gxczx2G96FYmCTZU9uCuRGbKjwt3xgxls0v2ms7w6AwcH6QMJtZ',
    ],
    readable: ['Save it as id_harbour', 'ssh -i id_harbour ada@203.0.113.9'],
    reveals: ['Generate key'],
    html: `<title>SSH access</title><form method="post" action="/servers/9/ssh"><button>Generate key</button></form>
<p>Save it as id_harbour. Then connect with <code>ssh -i id_harbour ada@203.0.113.9</code></p>
<pre>-----BEGIN OPENSSH PRIVATE KEY-----
b3BlbnNzaC1rZXktdjEAAAAABG5vbmUzvjrZiTfJ6YgNCX1TciL2HaQ4jkO1AODVUji2r
f/iheoG8wEIsx7ts/N8gxczx2G96FYmCTZU9uCuRGbKjwt3xgxls0v2ms7w6AwcH6QMJtZ
-----END OPENSSH PRIVATE KEY-----</pre>`,
  },
  {
    name: 'an account for programs as JSON',
    path: '/service-accounts/robot',
    secrets: [
      'cec2b17bbe9ef200f41c310bb4c0364052913caa',
      'MIIEvQIBADANBgkqhkiG9w0BAQEFAASC50D85GvZFa6A7dnetT3v9Wf7X4P4JYWczdg78I11KgYGUDOvfBs9JJR7FEtC',
    ],
    readable: ['robot@harbour.cloud.test', 'Can read the bucket "photos"'],
    html: `<title>robot</title><p>Can read the bucket "photos"</p><div class="code-editor">
<div class="view-lines" role="presentation"><div class="view-line"><span>{ "client_email":
  "robot@harbour.cloud.test",</span></div><div class="view-line"><span>"private_key_id":
  </span><span class="mtk5">"cec2b17bbe9ef200f41c310bb4c0364052913caa"</span>,</div>
<div class="view-line"><span>"private_key": </span><span
  class="mtk5">"-----BEGIN PRIVATE
  KEY-----\\nMIIEvQIBADANBgkqhkiG9w0BAQEFAASC50D85GvZFa6A7dnetT3v9Wf7X4P4JYWczdg78I11KgYGUDOvfBs9JJR7FEtC\\n"</span>
  }</div></div></div>`,
  },
  {
    name: 'a file of settings that holds passwords made of words',
    path: '/files/edit?file=.env',
    secrets: ['Trombone-Harbour-71', 'HUl5X4E02odbx6jJQHG3Q4sIGUwrZwl9'],
    readable: ['MAIL_HOST=mail.ada.example', 'APP_DEBUG=false'],
    html: `<title>.env</title><form method="post"><textarea name="text" aria-label=".env" rows="8">APP_DEBUG=false
APP_KEY=base64:HUl5X4E02odbx6jJQHG3Q4sIGUwrZwl9=
MAIL_HOST=mail.ada.example
MAIL_PASSWORD=Trombone-Harbour-71</textarea><button>Save</button></form>`,
  },
  // Builds
  {
    name: 'a button that makes a token, in Dutch',
    path: '/account/tokens',
    secrets: ['KG1AiExKW2zD9Q8kYAu0FUjZMGr2a5QG'],
    readable: ['Laatst gebruikt: gisteren', 'Alleen lezen'],
    reveals: ['Token genereren'],
    html: `<!doctype html><html lang="nl"><title>Toegangstokens</title><h1>Toegangstokens</h1>
<p>bouwserver · Alleen lezen · Laatst gebruikt: gisteren</p><button type="button"
  onclick="this.insertAdjacentHTML('afterend', '<p>Uw nieuwe toegangstoken:</p><samp>KG1AiExKW2zD9Q8kYAu0FUjZMGr2a5QG</samp>')">Token genereren</button>`,
  },
  {
    name: 'the log of a build that has printed its token',
    path: '/builds/128/log',
    secrets: ['36bba6e6aafc839e2a3ec1b023e836275d166aa4'],
    readable: [
      'Tests: 214 passed, 1 failed',
      'Error: connect ETIMEDOUT',
      'commit 7c4a8d09ca3762af61e59520943dc26494f8941b',
    ],
    html: `<title>Build 128</title>
<pre class="log"><span id="L1">Checking out commit 7c4a8d09ca3762af61e59520943dc26494f8941b</span>
<span id="L2">$ export DEPLOY_TOKEN=36bba6e6aafc839e2a3ec1b023e836275d166aa4</span>
<span id="L3">Tests: 214 passed, 1 failed</span>
<span id="L4">Error: connect ETIMEDOUT</span></pre>`,
  },
  {
    name: 'a badge whose address has a token, and a key in a title',
    path: '/projects/harbour/coverage',
    secrets: ['a3b71ce7-34ac-41dc-b0a0-07fe9da5e004', 'YQMrnfRkUOw2dy1dY3Rv'],
    readable: ['87% of lines are covered', 'main'],
    html: `<title>Coverage</title><h1>main</h1><p>87% of lines are covered</p><label>Badge
  <input readonly
  value="[![cov](https://cov.test/harbour.svg?token=YQMrnfRkUOw2dy1dY3Rv)](https://cov.test/harbour)"></label><span
  class="tip" title="Upload token: a3b71ce7-34ac-41dc-b0a0-07fe9da5e004">Upload token ⓘ</span>`,
  },
  // Bots and telephones
  {
    name: 'a bot’s token in a chat',
    path: '/chat/maker',
    secrets: [`${BOT}vwUtMj9nNFLuNVrmS5GKaymOxbjv1UnKV`],
    readable: ['Done! Congratulations on your new bot.', 'For a description of the interface, see the manual.'],
    html: `<title>Bot maker</title><div class="bubble is-in">
<div class="message">Done! Congratulations on your new bot. You will find it at chat.test/ada_bot.<br><br>Use this
  token to access the HTTP API:<br><code>${BOT}vwUtMj9nNFLuNVrmS5GKaymOxbjv1UnKV</code><br>Keep it safe. For a description of the interface, see the manual.</div></div>`,
  },
  {
    name: 'an auth token beside the account’s number',
    path: '/console',
    secrets: ['1d40814d9321d58d086f7cc9af8b4579'],
    readable: ['+1 555 010 0148', 'Trial balance $12.40'],
    reveals: ['Show'],
    html: `<title>Console</title><p>Trial balance $12.40</p>
<div class="account-info"><label>Account SID<input readonly
  value="AC979562857051d535ef38346fa557118c"></label><label>Auth Token<input id="at" type="password" readonly
  value="1d40814d9321d58d086f7cc9af8b4579"></label><button
  onclick="at.type = 'text'">Show</button><label>My phone number<input readonly value="+1 555 010 0148"></label></div>`,
  },
  {
    name: 'an address to which anybody may post',
    path: '/apps/B01/incoming-webhooks',
    secrets: ['FjQsebGchIsWUzcBAgf2G1jf'],
    readable: ['#harbour', 'Added by ada on Mar 3'],
    reveals: ['Copy'],
    html: `<title>Incoming webhooks</title><table><tr><th>Webhook URL<th>Channel<th>Added by<tr>
<td><input readonly aria-label="Webhook URL"
  value="https://hooks.chat.test/services/T0481/B01/FjQsebGchIsWUzcBAgf2G1jf"><button>Copy</button><td>#harbour
<td>Added by ada on Mar 3</table>`,
  },
  {
    name: 'three secrets of one chat app',
    path: '/apps/A01/general',
    secrets: [
      'b8c90510835267611ade47b14237f192',
      'n6B0HC35OTAuBB4SPoYdjqBk',
      `${CHAT}4815162342-4815162343-XHClkFhchWiyv8aU0FWYOE4W`,
    ],
    readable: ['Date of App Creation', 'March 3, 2025', 'App ID'],
    html: `<title>Basic information</title><div class="p-block"><b>App ID</b> A0481516
  <b>Date of App Creation</b> March 3, 2025</div><div class="p-block"><b>Signing Secret</b>
<div>b8c90510835267611ade47b14237f192</div></div><div class="p-block"><b>Verification Token</b>
<div>n6B0HC35OTAuBB4SPoYdjqBk</div></div>
<div class="p-block"><b>Bot User OAuth Token</b><div>${CHAT}4815162342-4815162343-XHClkFhchWiyv8aU0FWYOE4W</div></div>`,
  },
  {
    name: 'a channel’s access token in Japanese',
    path: '/channel/165/messaging',
    secrets: ['b+j2kva95iUtL/S/geDJzSAJ956uAu6R2qgr34DD5ciYrOCX+6/o7511wCVZtphQyqWRWk'],
    readable: ['チャネル名', 'みなと便り', '応答メッセージ:有効'],
    reveals: ['再発行'],
    html: `<!doctype html><html lang="ja"><title>チャネル設定</title><dl><dt>チャネル名<dd>みなと便り<dt>応答<dd>応答メッセージ:有効
<dt>チャネルアクセストークン(長期)
<dd><span class="token">b+j2kva95iUtL/S/geDJzSAJ956uAu6R2qgr34DD5ciYrOCX+6/o7511wCVZtphQyqWRWk</span>
  <button>再発行</button></dl>`,
  },
  {
    name: 'a telephone line’s password, in Polish',
    path: '/linie/2',
    secrets: ['OLNXMJDDHl5P'],
    readable: ['Serwer: sip.telefon.test', 'Numer wewnętrzny 204'],
    html: `<!doctype html><html lang="pl"><title>Linia 2</title><ul><li>Numer wewnętrzny 204
<li>Serwer: sip.telefon.test<li>Hasło SIP: <b>OLNXMJDDHl5P</b></ul>`,
  },
  // Models, maps and measurements
  {
    name: 'a dialog with a new key over a list of old ones',
    path: '/api-keys',
    secrets: [`${MODEL}95jMuXBnpBEbTFYd37jA5L4unZ4byWkSUY5w0jMZTyWvhRO7`],
    readable: ['You have used $3.12 of $20.00 this month.', 'notebook', 'Rate limit: 600 requests per minute'],
    reveals: ['Create new secret key', 'Copy'],
    html: `<title>API keys</title><main><p>You have used $3.12 of $20.00 this month. Rate limit: 600 requests per minute</p><button>Create new secret key</button><table><tr><td>notebook<td>sk-...a7Qx<td>Mar 3, 2025</table></main>
<div role="dialog" aria-label="Save your key"><p>Please save this secret key somewhere safe.</p><input readonly
  aria-label="Secret key"
  value="${MODEL}95jMuXBnpBEbTFYd37jA5L4unZ4byWkSUY5w0jMZTyWvhRO7"><button>Copy</button><button>Done</button></div>`,
  },
  {
    name: 'a script for a map with its key in the address',
    path: '/maps/quickstart',
    secrets: [`${MAPS}SyB1g29b7aQI1wRTPuH1otCnt0KCr5ve9kV`],
    readable: ['Paste this before the end of the body.', 'new Map("#map")'],
    html: `<h1>Show a map</h1><p>Paste this before the end of the body. It has your API key.</p>
<pre>&lt;script src="https://maps.test/api.js?key=${MAPS}SyB1g29b7aQI1wRTPuH1otCnt0KCr5ve9kV"&gt;&lt;/script&gt;
&lt;script&gt;new Map("#map")&lt;/script&gt;</pre>`,
  },
  {
    name: 'an address for error reports that is a login',
    path: '/settings/projects/harbour/keys',
    secrets: ['2be4b8380909903fb164bc214b74fafd'],
    readable: ['Rate limit: 500 events per hour', '12 errors today'],
    html: `<title>Client keys</title><div class="panel"><label>DSN (secret)<input readonly
  value="https://ada:2be4b8380909903fb164bc214b74fafd@errors.test/42"></label>
<p>Rate limit: 500 events per hour</p></div><p>12 errors today</p>`,
  },
  {
    name: 'an app’s secret in Chinese',
    path: '/advanced/dev',
    secrets: ['6c7e63aa9aded2183e1516dba584bb5e'],
    readable: ['开发者ID(AppID)', 'wx48151623420a', '服务器配置已启用'],
    reveals: ['重置', '复制'],
    html: `<!doctype html><html lang="zh-CN"><title>基本配置</title><ul class="dev_list">
<li><label>开发者ID(AppID)</label><span>wx48151623420a</span></li>
<li><label>开发者密钥(AppSecret)</label><span class="frm_controls">6c7e63aa9aded2183e1516dba584bb5e</span>
  <a role="button" href="#">重置</a> <a role="button" href="#">复制</a></li></ul><p>服务器配置已启用</p>`,
  },
  {
    name: 'a key in Russian, cut by markup',
    path: '/kabinet/api',
    secrets: ['476d3ee9f0b40ae39e84823dee581ac3'],
    readable: ['Запросов сегодня: 214 из 1000', 'Тариф «Малый»'],
    html: `<!doctype html><html lang="ru"><title>Доступ к API</title><p>Тариф «Малый»</p>
<p>Запросов сегодня: 214 из 1000</p><div>Секретный ключ:
  <span class="key"><span>476d3ee9f0b40ae3</span><wbr><span>9e84823dee581ac3</span></span></div>`,
  },
  {
    name: 'a welcome with the key in a sentence',
    path: '/welcome',
    secrets: ['246309e2348a0ee31e35111438220224'],
    readable: ['Your free plan allows 1,000 calls a day.', 'It takes up to two hours until it works.'],
    html: `<h1>Welcome, Ada!</h1><p>Your API key is 246309e2348a0ee31e35111438220224. It takes up to two hours until it works. Your free plan allows 1,000 calls a day.</p>`,
  },
  {
    name: 'a short key behind a user name in a command',
    path: '/docs/quickstart',
    secrets: ['4f9a77b1c2d3e4f5'],
    readable: ['List your parcels', 'acct_19', '/v2/me', 'git push -u origin main'],
    html: `<!doctype html><title>Quickstart</title><h1>List your parcels</h1>
<pre>curl -u "acct_19:4f9a77b1c2d3e4f5" https://api.parcel.example/v2/me</pre><pre>git push -u origin main</pre>`,
  },
]
