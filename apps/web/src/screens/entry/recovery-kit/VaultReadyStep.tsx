/*
 * Ends the setup with a few tips and a button that opens the vault. The tips depend on where the
 * vault is kept, whether it has items and whether there is an extension link. The button submits a
 * form through `useAction`, which shows it as busy until `onDone` settles.
 */
import { extensionStoreLink } from '../../shell/links.ts'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { StepTitle } from '../pieces/StepTitle.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'

/**
 * Shared by both lists as one array, because the filter below finds it by identity. A copy with
 * the same words would not be removed.
 */
const ADD_LOGIN = ['Add a login', 'Save your first password with + New item.']
/**
 * Built once, when the module loads, so the choice doesn't change between renders.
 */
const TIPS = [
  ADD_LOGIN,
  // AI apps need the extension too: it fills in the logins that they use.
  ...(extensionStoreLink
    ? [
        ['Use Tavra in your browser', 'Unlock the Orvane Tavra extension with this same password.'],
        ['Connect Claude or ChatGPT', 'Open Agent access and choose Claude or ChatGPT.'],
      ]
    : [['Bring your passwords', 'Import them from your browser or another password manager.']]),
]

const LOCAL_TIPS = [
  ADD_LOGIN,
  ['Keep a backup', 'This vault is on this computer only. Download a copy under Settings, Backup.'],
]

interface VaultReadyStepProps {
  /** The vault is on this computer alone, where neither the extension nor an AI app elsewhere can reach it. */
  isLocal: boolean
  hasItems: boolean
  step?: number
  /**
   * Its promise must settle, or the button stays disabled.
   */
  onDone: () => Promise<unknown>
  error?: string
}

export function VaultReadyStep({ isLocal, hasItems, step, onDone, error }: VaultReadyStepProps) {
  const { busy, run } = useAction(onDone)
  // A local vault with items keeps just the backup tip; an empty one shows both local tips.
  const tips = (isLocal ? LOCAL_TIPS : TIPS).filter((tip) => !hasItems || tip !== ADD_LOGIN)
  return (
    <AuthCard>
      <StepHeader step={step} />
      <header className="centred">
        <StepTitle>Your vault is ready</StepTitle>
        <p className="quiet">Everything you add is encrypted on this device before it syncs. Only you can open it.</p>
      </header>
      <ol className="tips">
        {tips.map(([title, line]) => (
          <li key={title}>
            <b>{title}</b>
            <p className="quiet">{line}</p>
          </li>
        ))}
      </ol>
      <form className="form" onSubmit={run}>
        <FormMessages texts={[error]} />
        <SubmitButton label="Open your vault" busyLabel="Opening encrypted vault…" busy={busy} arrow />
      </form>
    </AuthCard>
  )
}
