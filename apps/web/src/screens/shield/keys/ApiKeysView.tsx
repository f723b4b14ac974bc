import { useMemo, useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { LockedBanner } from '../apps/LockedBanner.tsx'
import { KeyPicker } from '../connect/KeyPicker.tsx'
import { useKeyPicker } from '../connect/use-key-picker.ts'
import { SHIELD_PROVIDERS } from '../pieces/apps-and-providers.ts'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { ShieldTile } from '../pieces/ShieldTile.tsx'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { type KeyRow, keyRows } from './key-rows.ts'

type ApiKeysProps = Pick<ViewProps, 'data' | 'allApps' | 'items' | 'run' | 'keyFlows' | 'now' | 'unlock'>

/** Which of the vault's keys Shield uses for each provider. */
export function ApiKeysView({ data, allApps, items, run, keyFlows, now, unlock }: ApiKeysProps) {
  const { available, providerKeys } = data
  /** The provider whose button has opened the choice. */
  const [openedBy, setOpenedBy] = useState<string | null>(null)
  const picker = useKeyPicker({ offered: SHIELD_PROVIDERS, items, providerKeys, canPaste: keyFlows !== undefined })
  const { provider, choice } = picker
  const rows = useMemo(
    () => keyRows({ available, providerKeys, items, tickets: allApps ?? [], now }),
    [available, providerKeys, items, allApps, now],
  )
  const canUse = keyFlows && available && picker.isReady

  function close() {
    picker.reset()
    setOpenedBy(null)
  }

  async function save() {
    await run(async () => {
      await keyFlows!.applyKeyChoice(provider, choice)
      close()
    })
  }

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
                  onChoose={() => {
                    picker.setProvider(row.id)
                    setOpenedBy(row.id)
                  }}
                />
              ))}
            </ul>
          </>
        ) : (
          <UnlockFirst title="Unlock Tavra to see which keys Shield uses" unlock={unlock} />
        )}
      </section>
      {providerKeys && openedBy && (
        <section key={openedBy} className="card card-focused form">
          <h3 tabIndex={-1} ref={focusOnArrival}>
            Choose the key Shield uses for {provider.name}
          </h3>
          <KeyPicker picker={picker} />
          <div className="actions">
            <button type="button" className="button button-main" disabled={!canUse} onClick={() => void save()}>
              {choice.source === 'paste' ? 'Save and use this key' : 'Use this key'}
            </button>
            <button type="button" className="button" onClick={close}>
              Cancel
            </button>
          </div>
        </section>
      )}
      <ShieldNote>
        Keys stay encrypted in your vault. Apps, the activity log and tavra's servers never see them. tavra controls
        your keys, not the AI itself.
      </ShieldNote>
    </>
  )
}

function ProviderRow({ row, onChoose }: { row: KeyRow; onChoose: () => void }) {
  const { name, key, tone, usedBy, missing } = row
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
