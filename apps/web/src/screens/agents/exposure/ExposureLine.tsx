/*
 * Turns the result of worstCaseExposure into the sentences an owner reads beside a grant.
 * ExposureLine takes the other grants, the limits and the targets from ExposureContext, computes
 * the exposure, and has explain choose the amount and the note; HostsNote then adds where the
 * secret may be sent. GrantExposureList repeats that line for several grants. AccountLimitNote
 * stands apart: it has no grant to compute from and words the account's limits directly.
 */
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { createContext, memo, type ReactNode, useContext } from 'react'
import { plainText } from '../../../lib/plain-text.ts'
import { LongText } from '../../../ui/LongText.tsx'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { type ExposedGrant, type Exposure, formatAud, worstCaseExposure } from './worst-case-exposure.ts'

interface ExposureData {
  /** Among these, the grants are found from which others were delegated. */
  grants: readonly ExposedGrant[]
  /**
   * While this is null, a metered grant counts as "loading" and its line stays undrawn. Unmetered
   * and inactive grants are explained all the same.
   */
  limits: Partial<AccountGrantLimits> | null
  targets?: AgentTargets
}

/** Provided once around every page that shows grants. */
export const ExposureContext = createContext<ExposureData>({ grants: [], limits: null })

interface ExposureLineProps {
  /**
   * Null and undefined are allowed and draw nothing.
   */
  grant: ExposedGrant | null | undefined
  /**
   * When left out, this is the clock at the time of rendering. Since the component is memoised,
   * that is read again only when a prop or the context changes.
   */
  now?: number
}

/** Where nothing limits what it could come to. */
const LOOKS: Partial<Record<Exposure['state'], string>> = {
  unmetered: 'worst worst-open worst-unmetered',
  unbounded: 'worst worst-open',
}

/** What the grant could cost at worst. Nothing is drawn until that is known. */
export const ExposureLine = memo(function ExposureLine({ grant, now = Date.now() }: ExposureLineProps) {
  const { grants, limits, targets } = useContext(ExposureContext)
  const exposure = worstCaseExposure(grant, grants, limits, now)
  // This also narrows the type: explain doesn't accept a "loading" exposure.
  if (exposure.state === 'loading') return null
  const isLogin = grant?.target && targets?.payload(grant.target)?.type === 'login'
  // A missing currency arrives as undefined, which makes formatAud use its default, AUD.
  const { value, note } = explain(exposure, (cents) => formatAud(cents, limits?.currency))
  return (
    <p className={LOOKS[exposure.state] ?? 'worst'}>
      <strong>Worst case</strong> <span>if this agent is compromised:</span> <b>{value}</b>{' '}
      <small>
        {note}
        {exposure.state !== 'inactive' && <HostsNote hosts={grant?.allowedHosts} isLogin={isLogin} />}
      </small>
    </p>
  )
})

/**
 * The value is the bold figure and the note the small print after it. Each return rules out a
 * state, so only "bounded" is left at the end.
 */
function explain(exposure: Exclude<Exposure, { state: 'loading' }>, money: (cents: number) => string) {
  if (exposure.state === 'inactive') return { value: 'nothing', note: `This grant is ${exposure.reason}.` }
  if (exposure.state === 'unbounded') return { value: 'no spending limit', note: '' }
  const { grantDailyLimitCents: cap } = exposure
  // The test is for undefined and not for falsiness, so a cap of 0 is still told, as AUD 0.00. The
  // leading space lets the remark be appended to a finished sentence.
  const ownCap = (remark: string) => (cap === undefined ? '' : ` Grant daily cap: ${money(cap)}; ${remark}`)
  if (exposure.state === 'unmetered') {
    const note = "This grant has no spend amount, so your daily limit doesn't count its uses."
    return { value: 'not metered', note: note + ownCap('unmetered uses do not count toward it.') }
  }
  const { cents, perUseCents, dailyLimitCents } = exposure
  // The limit named here is the account's own, even where a grant's cap is lower and has bounded
  // the amount. With 5000 and a cap of 2000, the note says AUD 50.00 and then names the AUD 20.00
  // cap.
  const note = `${money(perUseCents)} a use, within your ${money(dailyLimitCents)} daily limit shared by all agents.`
  return { value: money(cents), note: note + ownCap('the lower limit wins.') }
}

/**
 * Hosts named in the grant come before the login's website, and an empty list counts as none.
 * Every variant begins with a space, because it follows the note directly.
 */
function HostsNote({ hosts, isLogin }: { hosts?: readonly string[]; isLogin?: boolean }): ReactNode {
  if (hosts?.length) return <LongText text={` Only sends to ${hosts.join(', ')}.`} />
  if (isLogin) return ' Only sends to the login’s saved website.'
  return (
    <>
      {' '}
      Sends to <strong>any host</strong>.
    </>
  )
}

/** The worst case of several grants, each under its purpose and what it is for. */
export function GrantExposureList({ grants }: { grants: readonly ExposedGrant[] }) {
  const { targets } = useContext(ExposureContext)
  // Labels appear from two grants on, as they serve only to tell the lines apart.
  return grants.map((grant) => (
    <div key={grant.id}>
      {grants.length > 1 && (
        <p className="label">
          {grant.purpose ? <q>{plainText(grant.purpose)}</q> : grant.id}
          {targets && grant.target && ` · ${targets.label(grant.target)}`}
        </p>
      )}
      <ExposureLine grant={grant} />
    </div>
  ))
}

/** What a newly connected app could do at worst. */
export function AccountLimitNote({ limits }: { limits: Partial<AccountGrantLimits> | null }) {
  // This check covers null limits as well as a missing or fractional amount. After it `limits`
  // can't be null, and the default of 0 below is never used.
  if (!Number.isSafeInteger(limits?.dailySpendLimitCents)) return null
  const { dailySpendLimitCents = 0, agentUsesPerMinute, currency } = limits!
  return (
    <p className="note">
      Worst case if this app is compromised: <b>it can only request fills of the logins you give it</b>. It pauses after{' '}
      {agentUsesPerMinute} {agentUsesPerMinute === 1 ? 'use' : 'uses'} a minute. Only logins you give a spend amount
      count toward your {formatAud(dailySpendLimitCents, currency)} daily limit; others aren't metered.
    </p>
  )
}
