/*
 * Shows the log of AI calls, or asks for an unlock when there is no log to read. Calls passes the
 * log and the chosen app to shieldActivityRows, which gives back the rows, the choices for the
 * filter and the summary. CallTable then draws those rows in parts, one CallRow for each. The
 * choice lives in Calls, while the number of rows drawn belongs to CallTable and is lost when the
 * filter changes.
 */
import type { ShieldCall } from '@orvane-tavra/desktop-bridge'
import { memo, useMemo, useState } from 'react'
import { ChoiceGroup } from '../../../ui/ChoiceGroup.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { CallsElsewhere } from '../pieces/CallsElsewhere.tsx'
import { ShieldEmptyState } from '../pieces/ShieldEmptyState.tsx'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { type ActivityRow, shieldActivityRows } from './shield-activity-rows.ts'

/** Every call that went through Shield: who made it, to whom, how it ended and what it cost. */
export function ShieldActivityView(props: Pick<ViewProps, 'data' | 'cloud' | 'now' | 'go' | 'unlock'>) {
  // A null activity means that the calls can't be known, and an empty one that there were none. An
  // empty array is truthy, so it goes on to Calls and its empty state.
  const { data, cloud, now, go, unlock } = props
  return (
    <>
      <section className="group">
        {data.activity ? (
          <Calls calls={data.activity} cutAt={data.activityCutAt} now={now} onConnect={() => go('connect')} />
        ) : (
          <>
            <ShieldHead title="Activity" />
            <UnlockFirst title="Unlock Tavra to see your AI calls" unlock={unlock} />
          </>
        )}
      </section>
      <CallsElsewhere cloud={cloud} />
      <ShieldNote>
        Activity shows who called, which provider, the result and the cost. tavra never shows or keeps what was sent or
        what came back.
      </ShieldNote>
    </>
  )
}

interface CallsProps {
  calls: readonly ShieldCall[]
  cutAt: string | undefined
  now: number
  onConnect: () => void
}

function Calls({ calls, cutAt, now, onConnect }: CallsProps) {
  // This may name an app that no longer has calls, so the drawing goes by filter, the value that
  // shieldActivityRows gives back. When the two differ, the state is set during the render; React
  // then renders Calls again straight away, and it settles once both are equal. With Codex chosen
  // and its calls gone, filter is "all" and that choice becomes the checked one.
  const [chosen, setChosen] = useState('all')
  // The rows are worked out again when the time moves on too, not only when a call comes in.
  const { agents, filter, summary, rows } = useMemo(
    () => shieldActivityRows(calls, chosen, now, cutAt),
    [calls, chosen, now, cutAt],
  )
  // The calls of the chosen app have all left the log.
  if (filter !== chosen) setChosen(filter)
  return (
    <>
      <ShieldHead
        title="Activity"
        subtitle={summary}
        actions={
          agents.length > 0 && (
            <ChoiceGroup
              label="Filter by agent"
              options={[{ value: 'all', label: 'All' }, ...agents]}
              value={filter}
              onPick={setChosen}
            />
          )
        }
      />
      {rows.length > 0 ? (
        // Another choice begins with few rows again.
        <CallTable key={filter} rows={rows} />
      ) : (
        <ShieldEmptyState title="No AI calls yet" button={{ label: 'Connect an AI app', onPress: onConnect }}>
          Once a connected app calls a provider through tavra, each call shows here with its result and cost.
        </ShieldEmptyState>
      )}
    </>
  )
}

/**
 * Each row is spread into separate props, so that memo in CallRow compares the texts one by one.
 * Handed over as one object, a row that was made anew with equal texts would be drawn again. The
 * id is the key, so it has to stay the same for a call when newer ones push it down.
 */
function CallTable({ rows }: { rows: readonly ActivityRow[] }) {
  // Of 120 rows, 50 are drawn at first, and showMore offers the other 70.
  const { shown, showMore } = useLongList(rows, 50)
  return (
    <div className="group" {...useKeptFocus<HTMLDivElement>()}>
      <table className="card calls" aria-label="AI calls">
        <thead>
          <tr>
            <th>Time</th>
            <th>App</th>
            <th>Provider</th>
            <th>Result</th>
            <th className="cost">Cost</th>
          </tr>
        </thead>
        <tbody>
          {shown.map((row) => (
            <CallRow key={row.id} {...row} />
          ))}
        </tbody>
      </table>
      {showMore}
    </div>
  )
}

/** Drawn again only when its own words change: there may be a thousand of them, and the page looks for news all the time. */
const CallRow = memo(({ date, time, app, provider, result, tone, why, cost }: ActivityRow) => (
  <tr>
    <td>
      {date && <code>{date},</code>} <code>{time}</code>
    </td>
    <td>{app}</td>
    <td>{provider}</td>
    <td title={why || undefined}>
      <ShieldTag tone={tone}>{result}</ShieldTag>
    </td>
    <td className="cost">
      <code>{cost}</code>
    </td>
  </tr>
))
