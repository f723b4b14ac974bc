import { accessSummary } from '../pieces/access-summary.ts'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { AppStep } from './AppStep.tsx'
import { ConnectedStep } from './ConnectedStep.tsx'
import { KeyStep } from './KeyStep.tsx'
import { type ConnectOptions, useConnectApp } from './use-connect-app.ts'

type ConnectAppFlowProps = ConnectOptions & Pick<ViewProps, 'now' | 'go' | 'openTicket' | 'unlock'>

/** Connects an AI app in three steps: which one, with which key, and what comes of it. */
export function ConnectAppFlow(props: ConnectAppFlowProps) {
  const { data, now, go, openTicket, unlock } = props
  const flow = useConnectApp(props)
  const { step, connected } = flow
  // The list of apps may know more by now than the answer to the connection.
  const ticket = data.apps?.find(({ id }) => id === connected?.id)
  const warnings = (ticket ?? connected)?.warnings ?? []
  return (
    <>
      <ShieldHead
        title="Connect an AI app"
        subtitle="tavra sets the app up to call AI through Shield. The app never sees your key."
      />
      <Progress
        current={['app', 'key', 'connected'].indexOf(step)}
        steps={[
          'Choose an app',
          'Add its key',
          warnings.length > 0 ? 'Connected to Shield, but can skip it' : 'Connected',
        ]}
      />
      {step === 'app' && (
        <AppStep chosen={flow.app.id} detected={data.detected} onChoose={flow.chooseApp} onCancel={() => go('apps')} />
      )}
      {step === 'key' &&
        (data.providerKeys ? (
          <KeyStep flow={flow} />
        ) : (
          // Shield may have a key for each provider by now, and the first one of the vault would take its place.
          <>
            <UnlockFirst title={`Unlock Tavra to connect ${flow.app.name}`} unlock={unlock}>
              Then choose the key that it uses.
            </UnlockFirst>
            <div className="actions">
              <button type="button" className="button" onClick={flow.startAgain}>
                Back
              </button>
            </div>
          </>
        ))}
      {connected && (
        <ConnectedStep
          app={flow.app}
          ticket={connected.ticket}
          warnings={warnings}
          isAccessOn={accessSummary(data).on}
          now={now}
          onOpenTicket={() => openTicket(connected.id)}
          onStartAgain={flow.startAgain}
        />
      )}
    </>
  )
}

function Progress({ steps, current }: { steps: readonly string[]; current: number }) {
  return (
    <ol className="way" aria-label="Progress">
      {steps.map((label, index) => (
        <li key={label} aria-current={index === current ? 'step' : undefined}>
          <i>{index < current ? '✓' : index + 1}</i>
          <span>{label}</span>
        </li>
      ))}
    </ol>
  )
}
