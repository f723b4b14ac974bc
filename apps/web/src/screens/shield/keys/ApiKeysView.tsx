/*
 * Lists the providers with the key that Shield uses for each, and opens a form below the list to
 * change one. The rows are derived from the snapshot, the vault's items and the apps. Pressing a
 * row's button stores a new choosing record, which mounts a KeyChooser for that provider, and
 * saving or cancelling there clears the record. While the provider keys are unknown, a request to
 * unlock replaces the list and no form is shown.
 */
import { useMemo, useState } from 'react'
import { LockedBanner } from '../pieces/LockedBanner.tsx'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { ShieldTile } from '../pieces/ShieldTile.tsx'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { KeyChooser } from './KeyChooser.tsx'
import { type KeyRow, keyRows } from './key-rows.ts'

type ApiKeysProps = Pick<ViewProps, 'data' | 'allApps' | 'items' | 'run' | 'keyFlows' | 'now' | 'unlock'>

/** Which of the vault's keys Shield uses for each provider. */
export function ApiKeysView({ data, allApps, items, run, keyFlows, now, unlock }: ApiKeysProps) {
  // If this turns null while a form is open, the form unmounts and loses what was typed, though
  // choosing stays set. Once the keys are known again, a fresh form opens on the same provider.
  const { available, providerKeys } = data
  /** Each press of a provider's button begins a choice of its own. */
  const [choosing, setChoosing] = useState<{ count: number; opensOn: string } | null>(null)
  // The fallback for the apps stands inside the callback, because as a dependency a new empty
  // array would make the rows be computed again on each render.
  const rows = useMemo(
    () => keyRows({ available, providerKeys, items, tickets: allApps ?? [], now }),
    [available, providerKeys, items, allApps, now],
  )

  // The count is the form's React key, so pressing the same button twice goes from 1 to 2 and
  // mounts a new form that takes the focus again. Closing compares the record itself: if the form
  // of record 1 finishes saving when record 2 is open, the two differ and record 2 stays.
  return (
    <>
      <section className="group">
        <ShieldHead
          title="API keys"
          subtitle="One key per provider. Shield adds it to each call on this computer, so your apps never get it."
        />
        {providerKeys ? (
          <>
            {data.status?.locked && (
              <LockedBanner unlock={unlock}>
                No app can use these keys until you unlock it and renew the app.
              </LockedBanner>
            )}
            <ul className="card card-lines">
              {rows.map((row) => (
                <ProviderRow
                  key={row.id}
                  row={row}
                  onChoose={() => setChoosing((last) => ({ count: (last?.count ?? 0) + 1, opensOn: row.id }))}
                />
              ))}
            </ul>
          </>
        ) : (
          <UnlockFirst title="Unlock Tavra to see which keys Shield uses" unlock={unlock} />
        )}
      </section>
      {providerKeys && choosing && (
        <KeyChooser
          key={choosing.count}
          {...{ data, items, run, keyFlows }}
          opensOn={choosing.opensOn}
          // A key that was saved late closes no other choice.
          onClose={() => setChoosing((last) => (last === choosing ? null : last))}
        />
      )}
      <ShieldNote>
        Keys stay encrypted in your vault. Apps, the activity log and tavra's servers never see them. tavra controls
        your keys, not the AI itself.
      </ShieldNote>
    </>
  )
}

/**
 * The presence of a key decides the tag, the button and the middle line together. The tone comes
 * from the row, and 'danger' also marks the text about the missing key.
 */
function ProviderRow({ row, onChoose }: { row: KeyRow; onChoose: () => void }) {
  const { name, key, tone, usedBy, missing } = row
  // The visible label repeats from row to row, so the button's accessible name adds the provider,
  // as in 'Change key, Anthropic'. The tests find the buttons by that name.
  const label = key ? 'Change key' : 'Add key'
  return (
    <li className="line agent-row key-row">
      <ShieldTile name={name} />
      <span className="row-text">
        <b>{name}</b>
        {key ? (
          <small>
            {key.title} {key.tail && <code>{key.tail}</code>}
          </small>
        ) : (
          <small className={tone === 'danger' ? 'fails' : undefined}>{missing}</small>
        )}
        <small>{usedBy}</small>
      </span>
      <span className="actions">
        <ShieldTag tone={tone}>{key ? 'READY' : 'MISSING'}</ShieldTag>
        <button type="button" className="button" aria-label={`${label}, ${name}`} onClick={onChoose}>
          {label}
        </button>
      </span>
    </li>
  )
}
