/*
 * Draws the orb beside the two-part wordmark, without props or state.
 */
import { Orb } from '@orvane-tavra/tavra-ui'

export function BrandLockup() {
  return (
    <div className="lockup">
      <Orb size={44} label="" />
      <span className="wordmark">
        <span>orvane</span> tavra
      </span>
    </div>
  )
}
