/*
 * Draws the strip above the vault: the brand button for the profile menu, a link for reports, and
 * buttons for logins that need attention and for a new item. It keeps no state: the caller says
 * whether the menu is open, hands in the menu itself, and hears of a press through the callbacks.
 * The attention button needs both `onHealth` and a count above 0.
 */
import { Orb } from '@orvane-tavra/tavra-ui'
import type { ReactNode, Ref } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { reportProblemLink } from './links.ts'

interface TopBarProps {
  /**
   * The shell focuses the brand through this ref when the profile menu closes.
   */
  brandRef: Ref<HTMLButtonElement>
  profileOpen: boolean
  profileMenu: ReactNode
  onToggleProfile: () => void
  attentionCount: number
  /** `onHealth` and `onNew` are missing when the vault can't show their panel. Then their button isn't drawn. */
  onHealth?: () => void
  onNew?: () => void
}

export function TopBar(props: TopBarProps) {
  const { brandRef, profileOpen, profileMenu, onToggleProfile, attentionCount, onHealth, onNew } = props
  // Goes into the button's accessible name: 1 gives “Show 1 login that needs attention”, 3 gives
  // “Show 3 logins that need attention”.
  const logins = attentionCount === 1 ? '1 login that needs' : `${attentionCount} logins that need`
  return (
    <header className="topbar">
      <button
        ref={brandRef}
        type="button"
        className="brand"
        aria-label="Profile menu"
        aria-haspopup="menu"
        aria-expanded={profileOpen}
        onClick={onToggleProfile}
      >
        <Orb size={20} label="" />
        <span className="wordmark">
          <span>orvane</span> tavra
        </span>
      </button>
      <span className="tag">Beta</span>
      {reportProblemLink && (
        <a className="link-quiet roomy" href={reportProblemLink}>
          Report a snag
        </a>
      )}
      {profileMenu}
      <div className="actions">
        {onHealth && attentionCount > 0 && (
          <button
            type="button"
            className="button button-quiet"
            aria-label={`Show ${logins} attention`}
            onClick={onHealth}
          >
            <Icon name="health" />
            <b className="tag tag-warn">{attentionCount}</b> <span className="roomy">need attention</span>
          </button>
        )}
        {onNew && (
          <button type="button" className="button" aria-label="New item" onClick={onNew}>
            <Icon name="plus" />
            <span className="roomy">New</span>
          </button>
        )}
      </div>
    </header>
  )
}
