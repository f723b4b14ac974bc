import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { PANELS, type PanelId } from '../../lib/places.ts'
import { Icon } from '../../ui/Icon.tsx'
import { reportProblemLink } from './links.ts'

export interface ProfileMenuProps {
  panels: ReadonlySet<PanelId>
  accountName: string
  attentionCount: number
  dark: boolean
  onClose: () => void
  onNavigate: (id: PanelId) => void
  onToggleTheme: () => void
  onLock: () => void
  onGetExtension: () => void
  /** Absent where the vault already runs in an app of its own. */
  onDownloadApp?: () => void
}

/** An entry opens a panel, runs an action or is a link. */
interface ProfileEntry {
  label: string
  /** What a screen reader says, where it differs from the label. */
  name?: string
  aside?: ReactNode
  panel?: PanelId
  run?: () => void
  href?: string | null
}

export function ProfileMenu(props: ProfileMenuProps) {
  const { panels, accountName, attentionCount, dark, onClose, onNavigate, onToggleTheme, onLock } = props
  const menu = useRef<HTMLDivElement>(null)
  useEffect(() => entriesOf(menu.current!)[0]?.focus(), [])

  const entries: ProfileEntry[] = [
    { label: 'Profile & account', panel: PANELS.account },
    { label: 'Security', ...securityState(attentionCount), panel: PANELS.health },
    { label: 'Import', name: 'Import a file', panel: PANELS.import },
    { label: 'Get the extension', name: 'Get the browser extension', run: props.onGetExtension },
    ...(props.onDownloadApp ? [{ label: 'Download app', run: props.onDownloadApp }] : []),
    { label: 'Report a snag', href: reportProblemLink },
    { label: 'Settings', panel: PANELS.settings },
  ]

  function choose({ panel, run }: Pick<ProfileEntry, 'panel' | 'run'>) {
    onClose()
    if (panel) onNavigate(panel)
    run?.()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a short way for the pointer; the keyboard has Escape
    <div
      className="menu-backdrop"
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return
        // Without this, the press would take the focus away from the brand, which gets it back in `onClose`.
        event.preventDefault()
        onClose()
      }}
    >
      <div
        ref={menu}
        className="menu profile-menu"
        role="menu"
        aria-label="Profile menu"
        tabIndex={-1}
        onKeyDown={(event) => moveInMenu(event, onClose)}
      >
        <div className="profile-head">
          <span className="tile tile-letter tile-small" aria-hidden="true">
            {[...accountName][0]?.toUpperCase() ?? 'O'}
          </span>
          <b>{accountName}</b>
        </div>
        <hr />
        {entries
          .filter(({ panel, href }) => href !== null && (!panel || panels.has(panel)))
          .map((entry) => (
            <MenuEntry key={entry.label} entry={entry} onChoose={() => choose(entry)} />
          ))}
        <button type="button" role="menuitemcheckbox" className="menu-row" aria-checked={dark} onClick={onToggleTheme}>
          Dark mode
          <span className="switch" aria-hidden="true" />
        </button>
        <hr />
        <button type="button" role="menuitem" className="menu-row" onClick={() => choose({ run: onLock })}>
          <b>Lock vault</b>
          <span className="note" aria-hidden="true">
            {/Mac|iPhone|iPad/.test(navigator.platform) ? '⌘ L' : 'Ctrl L'}
          </span>
        </button>
      </div>
    </div>
  )
}

function MenuEntry({ entry, onChoose }: { entry: ProfileEntry; onChoose: () => void }) {
  const { label, name, aside, href } = entry
  const common = { role: 'menuitem', className: 'menu-row', 'aria-label': name, onClick: onChoose }
  if (href) {
    return (
      <a {...common} href={href}>
        {label}
      </a>
    )
  }
  return (
    <button {...common} type="button">
      {label}
      {aside}
    </button>
  )
}

/** The tick is shown only when no login needs attention. */
function securityState(attentionCount: number): Pick<ProfileEntry, 'name' | 'aside'> {
  if (!attentionCount) return { name: 'Security, no issues', aside: <Icon name="tick" /> }
  const logins = attentionCount === 1 ? '1 login needs' : `${attentionCount} logins need`
  return { name: `Security, ${logins} attention`, aside: <span className="tag tag-warn">{attentionCount}</span> }
}

const entriesOf = (menu: Element) => [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]')]

/** At either end, the arrow keys go on at the other. Escape closes the menu, and so does a Tab that would leave it. */
function moveInMenu(event: KeyboardEvent, onClose: () => void) {
  const entries = entriesOf(event.currentTarget)
  const index = entries.indexOf(document.activeElement as HTMLElement)
  const isLeaving = event.key === 'Tab' && index === (event.shiftKey ? 0 : entries.length - 1)

  if (event.key === 'Escape' || isLeaving) onClose()
  else if (event.key === 'ArrowDown') entries[(index + 1) % entries.length]?.focus()
  else if (event.key === 'ArrowUp') entries.at(Math.max(index, 0) - 1)?.focus()
  else return
  event.preventDefault()
}
