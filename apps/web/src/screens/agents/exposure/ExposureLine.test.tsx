/*
 * Renders the exposure components in a browser and compares the text that an owner would read.
 * Single lines are drawn through Exposed, which supplies the context they read: one parent grant,
 * the account's limits and the targets made from one login. The expected sentence is put together
 * by lineOf. GrantExposureList is rendered without a provider and so runs on the context's
 * default, while AccountLimitNote gets its limits as a prop.
 */
import type { ComponentProps } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { agentTargets } from '../targets/agent-targets.tsx'
import { aGrant, inHours, LIBRARY, LIMITS, NOW } from '../test/agent-records.ts'
import { AccountLimitNote, ExposureContext, ExposureLine, GrantExposureList } from './ExposureLine.tsx'

/** Amounts have a space that no line breaks at, and the matcher treats it like any other. */
const lineOf = (value: string, note: string) => `Worst case if this agent is compromised: ${value} ${note}`.trim()

/**
 * The "child" case below sets neither an amount nor a cap, so its AUD 3.00 a use and its AUD 20.00
 * cap can only come from this grant.
 */
const parent = aGrant({ id: 'parent', spendPerUseCents: 300, dailySpendLimitCents: 2000 })

/**
 * Null stands for limits that aren't known yet. It has to be passed outright, because a limit left
 * out falls back to LIMITS.
 */
interface ExposedProps extends ComponentProps<typeof ExposureLine> {
  limits?: typeof LIMITS | null
}

/**
 * NOW follows the spread, so it wins over a `now` among the props and no expiry depends on the
 * real clock.
 */
function Exposed({ limits = LIMITS, ...line }: ExposedProps) {
  return (
    <ExposureContext value={{ grants: [parent], limits, targets: agentTargets([LIBRARY]) }}>
      <main>
        <ExposureLine {...line} now={NOW} />
      </main>
    </ExposureContext>
  )
}

// The metered grant has 10 - 4 = 6 uses left at 500 cents, which makes AUD 30.00; without an
// expiry the daily limit can't lower that. The delegated one has a single use at 300 cents. With
// neither a count of uses nor an end nothing bounds the sum, and the note is then left with the
// hosts alone.
it.each([
  [
    'a metered grant',
    aGrant({
      spendPerUseCents: 500,
      maxUses: 10,
      usedCount: 4,
      expiresAt: null,
      allowedHosts: ['a.example', 'b.example'],
    }),
    'AUD 30.00',
    'AUD 5.00 a use, within your AUD 50.00 daily limit shared by all agents. Only sends to a.example, b.example.',
  ],
  [
    'a delegated grant with a cap above it',
    aGrant({ id: 'child', parentGrantId: 'parent', maxUses: 1 }),
    'AUD 3.00',
    'AUD 3.00 a use, within your AUD 50.00 daily limit shared by all agents. Grant daily cap: AUD 20.00; the lower limit wins. Sends to any host.',
  ],
  [
    'an unmetered grant with a cap',
    aGrant({ dailySpendLimitCents: 2500 }),
    'not metered',
    "This grant has no spend amount, so your daily limit doesn't count its uses. Grant daily cap: AUD 25.00; unmetered uses do not count toward it. Sends to any host.",
  ],
  [
    'a grant without an end',
    { ...aGrant({ spendPerUseCents: 500, expiresAt: null }), maxUses: undefined },
    'no spending limit',
    'Sends to any host.',
  ],
  [
    'a grant for a login, which goes nowhere else',
    aGrant({ target: { type: 'item', id: 'library' } }),
    'not metered',
    "This grant has no spend amount, so your daily limit doesn't count its uses. Only sends to the login’s saved website.",
  ],
  ['a revoked grant', aGrant({ status: 'revoked' }), 'nothing', 'This grant is revoked.'],
])('says what %s could cost', async (_what, grant, value, note) => {
  await render(<Exposed grant={grant} />)
  await expect.element(page.getByRole('paragraph')).toHaveTextContent(lineOf(value, note))
})

it('says nothing while the limits are unknown, but for grants that they don’t concern', async () => {
  // A metered grant needs the account's daily limit, so its exposure is still "loading" and the
  // component returns null.
  const { rerender } = await render(<Exposed limits={null} grant={aGrant({ spendPerUseCents: 500 })} />)
  await expect.element(page.getByRole('main')).toBeEmptyDOMElement()
  // Expiry is decided before any limit is looked at, so this one can be explained without them.
  await rerender(<Exposed limits={null} grant={aGrant({ expiresAt: inHours(-1) })} />)
  await expect.element(page.getByRole('main')).toHaveTextContent(lineOf('nothing', 'This grant is expired.'))
})

it('names the purpose of each of several grants, as far as it can be trusted', async () => {
  // All five uses are spent, so each line can be drawn although the default context has no limits.
  const used = { usedCount: 5, maxUses: 5, expiresAt: null }
  // The first purpose hides a character that reverses the direction of the text after it, and
  // plainText has to take it out. The second is empty, so the label falls back to the grant's id.
  const grants = [aGrant({ ...used, purpose: 'Pay\u202eyap' }), { ...aGrant({ ...used, id: 'grant-2' }), purpose: '' }]
  const { rerender } = await render(<GrantExposureList grants={grants} />)
  // Each grant in a list of several draws two paragraphs, its label and its line. Index 0 is
  // therefore the first label and index 2 the second.
  const lines = page.getByRole('paragraph')
  await expect.element(lines.nth(0)).toHaveTextContent('Pay yap')
  await expect.element(lines.nth(2)).toHaveTextContent('grant-2')
  // A single grant gets no label, which leaves its line as the only paragraph.
  await rerender(<GrantExposureList grants={grants.slice(0, 1)} />)
  await expect.element(lines).toHaveTextContent(lineOf('nothing', 'This grant is used up.'))
})

it('says what a newly connected app could do', async () => {
  const { rerender } = await render(<AccountLimitNote limits={LIMITS} />)
  await expect
    .element(page.getByRole('paragraph'))
    .toHaveTextContent(
      "Worst case if this app is compromised: it can only request fills of the logins you give it. It pauses after 30 uses a minute. Only logins you give a spend amount count toward your AUD 50.00 daily limit; others aren't metered.",
    )
  // Without a whole number for the daily limit the note draws nothing at all, rather than a
  // sentence with a gap.
  await rerender(<AccountLimitNote limits={null} />)
  await expect.element(page.getByRole('paragraph')).not.toBeInTheDocument()
})
