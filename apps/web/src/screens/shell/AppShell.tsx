import './shell.css'
import { desktopBridge } from '@orvane-tavra/desktop-bridge'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { DisplayPreferences } from '../../lib/display-preferences.ts'
import { PANELS, type PanelId } from '../../lib/places.ts'
import { Dock, type DockProps } from './dock/Dock.tsx'
import { ExtensionDialog } from './get-app/ExtensionDialog.tsx'
import { InstallAppDialog } from './get-app/InstallAppDialog.tsx'
import { ProfileMenu, type ProfileMenuProps } from './ProfileMenu.tsx'
import { CommandPalette, type CommandPaletteProps } from './palette/CommandPalette.tsx'
import { TopBar } from './TopBar.tsx'
import { VaultSearch } from './VaultSearch.tsx'

interface AppShellProps {
  /** The panels that the vault can show. Buttons and rows that would open another one aren't drawn. */
  panels: ReadonlySet<PanelId>
  sidebar: Omit<DockProps, 'panels'> & { prefs: Pick<DisplayPreferences, 'dockPosition'> }
  topbar: {
    query: string
    onQuery: (text: string) => void
    onNew: () => void
    attentionCount: number
    profile: Pick<ProfileMenuProps, 'accountName' | 'dark' | 'onNavigate' | 'onToggleTheme' | 'onLock'>
  }
  palette: Omit<CommandPaletteProps, 'onClose'> & { open: boolean; show: () => void; close: () => void }
  /** Empty while there is nothing to say. */
  toast: string
  /** The open panel or item, and what stands above it. */
  children: ReactNode
}

/** The frame of the open vault. It owns nothing but which menu or dialog is open. */
export function AppShell({ panels, sidebar, topbar, palette, toast, children }: AppShellProps) {
  const [layer, setLayer] = useState<'profile' | 'extension' | 'install' | null>(null)
  const brand = useRef<HTMLButtonElement>(null)
  const searchField = useRef<HTMLInputElement>(null)
  const { open: paletteOpen, show, close, ...paletteProps } = palette
  const { prefs, ...dock } = sidebar

  // When a palette that was opened with the keyboard closes, there may be no element that gets the focus back.
  useEffect(() => {
    if (!paletteOpen) return
    return () => {
      if (document.activeElement === document.body) searchField.current?.focus()
    }
  }, [paletteOpen])

  /** Gives the focus back to the brand before a dialog opens, so that the dialog returns it there when it closes. */
  function closeMenu() {
    brand.current?.focus()
    setLayer(null)
  }

  return (
    <div className="shell">
      <TopBar
        brandRef={brand}
        profileOpen={layer === 'profile'}
        onToggleProfile={() => (layer === 'profile' ? closeMenu() : setLayer('profile'))}
        attentionCount={topbar.attentionCount}
        onHealth={panels.has(PANELS.health) ? () => dock.onOpen(PANELS.health) : undefined}
        onNew={panels.has(PANELS.newItem) ? topbar.onNew : undefined}
        profileMenu={
          layer === 'profile' && (
            <ProfileMenu
              {...topbar.profile}
              panels={panels}
              attentionCount={topbar.attentionCount}
              onClose={closeMenu}
              onGetExtension={() => setLayer('extension')}
              onDownloadApp={desktopBridge() ? undefined : () => setLayer('install')}
            />
          )
        }
      />
      <div className="work" data-dock={prefs.dockPosition}>
        <Dock {...dock} panels={panels} />
        <main className="main" id="content">
          <VaultSearch fieldRef={searchField} query={topbar.query} onQuery={topbar.onQuery} onPalette={show} />
          {children}
        </main>
      </div>
      {paletteOpen && (
        <CommandPalette
          {...paletteProps}
          actions={palette.actions.filter(({ panel }) => !panel || panels.has(panel))}
          onClose={close}
        />
      )}
      {layer === 'extension' && <ExtensionDialog onClose={() => setLayer(null)} />}
      {layer === 'install' && <InstallAppDialog onClose={() => setLayer(null)} />}
      <ToastRegion message={toast} />
    </div>
  )
}

/** Drawn even while it is empty: screen readers announce only what appears in a region that was there before. */
function ToastRegion({ message }: { message: string }) {
  return (
    <div aria-live="polite">
      {message && (
        <p className="toast" role="status">
          {message}
        </p>
      )}
    </div>
  )
}
