/*
 * Draws the controls above the audit log: filter, agent, dates, view and export. It keeps no
 * choice itself. The current ones are read from log.choice, and each pick goes to log.choose with
 * only the part that changed, so the log has to keep the others. Choices drawn as pressed buttons
 * take a tab stop each, while dates and view use the shared ChoiceGroup.
 */
import { useMemo } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { useAgentName } from '../identities/AgentName.tsx'
import { AUDIT_FILTERS, AUDIT_RANGES, AUDIT_VIEWS, auditAgents } from './audit-choices.ts'
import type { AuditLog } from './use-audit-log.ts'

/**
 * Worded to follow the agent in the folded summary, as in "All agents, 7 days". The keys have to
 * cover the values of AUDIT_RANGES, or the summary would lack its second half.
 */
const RANGES_IN_WORDS = { today: 'today', '7': '7 days', '30': '30 days', all: 'all dates' }

/** Everything that the owner can choose in the log. Agents and dates fold away, so that a phone has room for the events. */
export function AuditChoices({ log }: { log: AuditLog }) {
  // Prefers the name that the owner gave a build server, then the agent's known name, then the id.
  const nameOf = useAgentName()
  // Worked out again only when log.audit is another object, so picking a view or opening the
  // details doesn't repeat it by itself.
  const agentIds = useMemo(() => auditAgents(log.audit), [log.audit])
  const { filter, agent, range, view } = log.choice
  // The word "all" is a value of its own beside the agent ids, and so it never goes through
  // nameOf.
  const chosenAgent = agent === 'all' ? 'All agents' : nameOf(agent)
  return (
    <>
      <div className="line log-head">
        <h2>Audit log</h2>
        <PressedChoice
          look="segments"
          label="Audit filters"
          options={AUDIT_FILTERS}
          value={filter}
          onPick={(filter) => log.choose({ filter })}
        />
      </div>
      <div className="line log-head">
        <details>
          <summary>
            {chosenAgent}, {RANGES_IN_WORDS[range]}
          </summary>
          <div className="group">
            {agentIds.length > 0 && (
              <PressedChoice
                look="chips"
                label="Filter by agent"
                options={[
                  { value: 'all', label: 'All agents' },
                  ...agentIds.map((id) => ({ value: id, label: nameOf(id) })),
                ]}
                value={agent}
                onPick={(agent) => log.choose({ agent })}
              />
            )}
            <div>
              <ChoiceGroup
                label="Audit date range"
                options={AUDIT_RANGES}
                value={range}
                onPick={(range) => log.choose({ range })}
              />
            </div>
          </div>
        </details>
        <div className="actions">
          <ChoiceGroup label="Audit view" options={AUDIT_VIEWS} value={view} onPick={(view) => log.choose({ view })} />
          <button
            type="button"
            className="button"
            aria-label="Export audit log"
            disabled={log.isLoading || log.events.length === 0}
            onClick={log.save}
          >
            Export CSV
          </button>
        </div>
      </div>
    </>
  )
}

/**
 * Value ties the options, the current value and onPick together, so a pick can only be one of the
 * values offered. An option's name, where given, replaces its label for screen readers; without
 * it, the visible label is read out.
 */
interface PressedChoiceProps<Value extends string> {
  label: string
  options: readonly { value: Value; label: string; name?: string }[]
  value: Value
  onPick: (value: Value) => void
  look: 'segments' | 'chips'
}

/** Filters side by side, each with a tab stop of its own: the arrow keys would ask the server at every step. */
function PressedChoice<Value extends string>({ label, options, value, onPick, look }: PressedChoiceProps<Value>) {
  // The look changes only the classes. Pressing the option that is already chosen calls onPick
  // again with the same value, since nothing here filters that out.
  return (
    <fieldset className={look} aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          className={look === 'segments' ? 'segment' : 'chip'}
          aria-label={option.name}
          aria-pressed={option.value === value}
          onClick={() => onPick(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
