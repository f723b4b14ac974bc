import type { ConnectedApp } from '@orvane-tavra/desktop-bridge'
import { useEffect, useState } from 'react'
import { appProviderChoices } from '../keys/provider-choice.ts'
import { useKeyPicker } from '../keys/use-key-picker.ts'
import { SHIELD_APPS } from '../pieces/apps-and-providers.ts'
import type { ViewProps } from '../shell/view-props.ts'

export type ConnectOptions = Pick<
  ViewProps,
  'data' | 'gateway' | 'items' | 'run' | 'report' | 'keyFlows' | 'initialConnected'
>

/** What the owner has chosen on the way to a connected app. */
export function useConnectApp({ data, gateway, items, run, report, keyFlows, initialConnected }: ConnectOptions) {
  const [step, setStep] = useState<'app' | 'key'>('app')
  const [appId, setAppId] = useState(initialConnected?.app ?? 'opencode')
  const [backup, setBackup] = useState(true)
  const [busy, setBusy] = useState(false)
  const [connected, setConnected] = useState<ConnectedApp | null>(initialConnected ?? null)
  const { providerKeys } = data
  const offered = appProviderChoices(appId)
  const picker = useKeyPicker({ offered, items, providerKeys, canPaste: keyFlows !== undefined })
  const { provider, choice } = picker
  const isChoosingKey = !connected && step === 'key'
  const preview = usePreview(gateway, isChoosingKey ? appId : null, provider.id, data.status?.locked)
  const ticket = data.apps?.find(({ app, revokedAt }) => app === appId && !revokedAt)
  const canConnect = keyFlows && providerKeys && data.available && picker.isReady

  async function connect() {
    if (!canConnect || busy) return
    let answer: ConnectedApp | null = null
    setBusy(true)
    await run(async () => {
      answer = await keyFlows.connectWithKey({ app: appId, backup, provider, choice, providerKeys })
    })
    setBusy(false)
    if (!answer) return
    // Only now it is known how Shield stands: the owner may have unlocked it for this.
    setConnected(answer)
    picker.reset()
  }

  return {
    step: connected ? 'connected' : step,
    app: appOf(appId),
    connected,
    picker,
    preview,
    /** The names of the providers that the app can use now, and not with the new ticket. */
    lost: offered.filter(({ id }) => id !== provider.id && ticket?.rules[id] === 'allowed').map(({ name }) => name),
    backup,
    setBackup,
    canConnect: Boolean(canConnect),
    busy,
    connect,
    chooseApp(id: string) {
      // What went wrong with another app doesn't concern this one.
      report({ type: 'dismiss' })
      picker.reset()
      setAppId(id)
      setStep('key')
    },
    /** Back to the apps. */
    startAgain() {
      picker.reset()
      setConnected(null)
      setStep('app')
    },
  } as const
}

const appOf = (id: string) => SHIELD_APPS.find((app) => app.id === id) ?? SHIELD_APPS[0]!

/** What would be written into the settings of an app. Null until the desktop app has said it. */
function usePreview(gateway: ViewProps['gateway'], app: string | null, provider: string, isLocked?: boolean) {
  const [preview, setPreview] = useState<{ app: string; file: string; text: string } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: Shield gets its address only with an unlock
  useEffect(() => {
    if (!app || !gateway.available) return
    let isNewest = true
    gateway
      .previewConfig(app, provider)
      .then(({ file, text }) => ({ app, file, text }))
      .catch(() => null)
      .then((answer) => isNewest && setPreview(answer))
    return () => {
      isNewest = false
    }
  }, [gateway, app, provider, isLocked])
  return preview?.app === app ? preview : null
}
