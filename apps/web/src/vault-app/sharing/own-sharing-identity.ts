import type { PrivateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import type { App } from '../app.ts'
import { LockedMeanwhile } from '../steps.ts'

/** The person's own sharing identity. Sharing is offered only once it is there, so it is missing only after a lock. */
export function ownSharingIdentity({ state }: App): PrivateSharingIdentity {
  const { sharingIdentity } = state.get().open
  if (!sharingIdentity) throw new LockedMeanwhile()
  return sharingIdentity
}
