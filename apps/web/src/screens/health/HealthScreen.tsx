/*
 * Puts the Health page together from the person's items. usePasswordHealth turns the items into a
 * report of logins with issues and a strength state, which both NeedsAttention and IssueCounts
 * receive, so the list and the counts agree. The breach check is held here and spread into its
 * card, while passkeys and one-time codes go straight to their own parts.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { usePasswordHealth } from '../../lib/use-password-health.ts'
import { BreachCheckCard } from './BreachCheckCard.tsx'
import { IssueCounts } from './IssueCounts.tsx'
import { NeedsAttention } from './NeedsAttention.tsx'
import { OneTimeCodeList } from './OneTimeCodeList.tsx'
import { PasskeysCard, type PasskeysCardProps } from './PasskeysCard.tsx'
import { type OnFindBreaches, useBreachCheck } from './use-breach-check.ts'
import './health.css'

interface HealthScreenProps extends PasskeysCardProps {
  /** The person's own items. */
  items: DecryptedItem[]
  onFindBreaches: OnFindBreaches
  onOpenItem: (itemId: string) => void
  onOpenTotpSetup: (itemId: string) => void
}

/** How safe the saved logins are, and what can be done about those that aren't. */
export function HealthScreen(props: HealthScreenProps) {
  // The rest holds the props of PasskeysCard. A prop added to this screen must be taken out here
  // by name, or it ends up in that card.
  const { items, onFindBreaches, onOpenItem, onOpenTotpSetup, ...passkeys } = props
  const { report, strength } = usePasswordHealth(items)
  const breachCheck = useBreachCheck(onFindBreaches)
  // The parts below get an empty list while there is no report. The header looks at report itself,
  // because a missing report isn't the same as zero logins.
  const logins = report ?? []
  return (
    <div className="stack health">
      <header>
        <h1>Health</h1>
        {/* Without the strength of the passwords, "0 logins" could be wrong. */}
        {report && (report.length > 0 || strength === 'known') && (
          <p className="quiet">
            {report.length} {report.length === 1 ? 'login needs' : 'logins need'} attention. Fix opens the site so you
            can change the password. Then open the login here, press Edit and save the new one: that doesn't happen by
            itself.
          </p>
        )}
      </header>
      <NeedsAttention logins={logins} items={items} strength={strength} onOpenItem={onOpenItem} />
      <details open>
        <summary>More security tools</summary>
        <div className="stack">
          <IssueCounts logins={logins} strength={strength} />
          <BreachCheckCard {...breachCheck} onOpenItem={onOpenItem} />
          <PasskeysCard {...passkeys} />
          <OneTimeCodeList items={items} onOpenItem={onOpenItem} onOpenTotpSetup={onOpenTotpSetup} />
        </div>
      </details>
    </div>
  )
}
