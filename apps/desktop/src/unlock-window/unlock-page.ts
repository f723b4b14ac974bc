import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'

/** The design package, from where its mark and its font are found. */
const design = createRequire(createRequire(import.meta.url).resolve('@orvane-tavra/tavra-ui/tokens.css'))

/**
 * The unlock window's page, complete in one text: it may load nothing and run only its own script, which the policy knows by
 * its digest.
 */
export function unlockPage() {
  // Browsers read every line end as a single character, and the digest has to match what they read.
  const template = readFileSync(new URL('./unlock-page.html', import.meta.url), 'utf8').replaceAll('\r\n', '\n')
  const [, script = ''] = /<script>(.*)<\/script>/s.exec(template) ?? []
  const scriptDigest = createHash('sha256').update(script).digest('base64')
  const policy = [
    "default-src 'none'",
    `script-src 'sha256-${scriptDigest}'`,
    "style-src 'unsafe-inline'",
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')

  const font = readFileSync(design.resolve('@fontsource-variable/manrope/files/manrope-latin-wght-normal.woff2'))
  const marks = ['light', 'dark'].map((theme) => readFileSync(design.resolve(`../assets/mark-on-${theme}.svg`), 'utf8'))
  const html = template
    .replace('{{policy}}', policy)
    .replace('{{font}}', `data:font/woff2;base64,${font.toString('base64')}`)
    .replace('{{marks}}', marks.join(''))
  return { html, policy, scriptDigest }
}
