/*
 * Draws one line of the rule list, for a single login or for a collection of them, and reports the
 * mode that the user picks. The line works out its current mode from the pending modes and
 * compares it with the saved ones only to announce a removal. It holds no state: a pick goes to
 * the caller, and the choice changes when new modes come back.
 */
import type { PassportMode } from '@orvane-tavra/passport-spec'
import { BrandTile } from '@orvane-tavra/tavra-ui'
import { collectionColour } from '@orvane-tavra/web-core'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { agentName } from '../identities/agent-names.ts'
import { isAtProvider, isHostedOnly } from '../identities/agent-presets.ts'
import { PASSPORT_MODE_LABELS } from './mode-labels.ts'
import { type CollectionLine, type Modes, modeOfLine, type PassportLine } from './passport-lines.ts'

interface RuleLineProps {
  line: PassportLine
  saved: Modes
  /** What the next version would say. */
  modes: Modes
  agentId: string
  /** Gets null where the login should have no rule any more. */
  onPick: (mode: PassportMode | null) => void
}

/**
 * No rule needs a value of its own, because null already tells the choice that nothing is
 * selected, which is the case for a collection with different rules.
 */
const options = [
  ...(['allowed', 'ask', 'never'] as const).map((value) => ({ value, label: PASSPORT_MODE_LABELS[value] })),
  { value: 'none', label: 'No rule' } as const,
]
/**
 * Hosted agents aren't offered Allowed; they can still be set to Ask, Never or no rule.
 */
const hostedOptions = options.filter(({ value }) => value !== 'allowed')

/** A collection or a login, and what the agent may do with it. */
export function RuleLine({ line, saved, modes, agentId, onPick }: RuleLineProps) {
  const isHosted = isHostedOnly(agentId)
  // Also tells TypeScript which kind of line this is: a login has a payload and a collection, a
  // collection has its logins.
  const isLogin = line.sourceType === 'item'
  const mode = modeOfLine(line, modes)
  // Holds the saved mode when the next version would drop the rule. A saved ask that is now null
  // gives the note about removal; a mixed collection isn't null and gives none.
  const removed = mode === null && saved[line.key]
  return (
    <div className="line rule">
      {isLogin ? <BrandTile payload={line.payload} /> : <CollectionTile name={line.label} />}
      <span className="row-text">
        <b>{line.label}</b>
        <small>
          {isLogin ? line.collection || 'Login' : aboutCollection(line, mode)}
          {removed && ` · ${PASSPORT_MODE_LABELS[removed]} rule will be removed`}
          {isAtProvider(agentId) && mode === 'ask' && ` · ${agentName(agentId)} will still ask for the site`}
        </small>
      </span>
      <ChoiceGroup
        label={`${line.label} access mode`}
        options={isHosted ? hostedOptions : options}
        value={mode === 'mixed' ? null : (mode ?? 'none')}
        onPick={(value) => onPick(value === 'none' ? null : value)}
      />
    </div>
  )
}

/**
 * Gives the number of logins and, where they share a rule, a warning about its reach. Two logins
 * with unlike rules read "2 logins with different rules", and without a rule only the count
 * remains.
 */
function aboutCollection({ logins }: CollectionLine, mode: ReturnType<typeof modeOfLine>): string {
  const count = `${logins.length} ${logins.length === 1 ? 'login' : 'logins'}`
  if (mode === 'mixed') return `${count} with different rules`
  // A rule belongs to a login, and nothing sets one for those that the collection gets later.
  return mode ? `${count} · logins added later won’t have this rule` : count
}

function CollectionTile({ name }: { name: string }) {
  return (
    <svg className="tile" viewBox="0 0 8 8" aria-hidden="true">
      <path fill={collectionColour(name)} d="M3 3h2v2H3z" />
    </svg>
  )
}
