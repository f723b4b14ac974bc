import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { createDisplayPreferences } from '../../../lib/display-preferences.ts'
import { useStore } from '../../../lib/use-store.ts'
import { type AllSettingsProps, SettingsScreen } from '../SettingsScreen.tsx'

/**
 * Made once per module: a preference that one test changes is still changed in this store for the
 * next.
 */
const preferences = createDisplayPreferences()
const done = async () => {}

/** All settings, open at a section, with actions that do nothing unless a test gives others. */
export function Settings({ section, ...props }: Partial<AllSettingsProps> & { section?: string }) {
  // Written before the screen below renders. Without a section, one that was stored earlier stays.
  if (section) sessionStorage.setItem('ot.settings.section', section)
  return (
    <SettingsScreen
      preferences={useStore(preferences)}
      userId="acct-1"
      onImport={done}
      onChangePassword={async () => true}
      onReplaceRecoveryKey={done}
      onExport={done}
      onRestore={done}
      {...props}
    />
  )
}
