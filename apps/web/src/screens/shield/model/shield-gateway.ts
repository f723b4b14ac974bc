import type { ShieldGatewayMethods } from '@orvane-tavra/desktop-bridge'

/** What an older desktop app may lack. Whoever calls one of them looks first whether it is there. */
export type OptionalMethod = 'unlock' | 'createCloudTicket'

/**
 * The calls by which the pages about Shield read and change everything they show.
 *
 * One that is refused fails with an error whose `message` is a sentence for the owner, and nothing else. Where there is no
 * desktop app, every call fails so.
 */
export interface ShieldGateway
  extends Readonly<Omit<ShieldGatewayMethods, OptionalMethod>>,
    Readonly<Partial<Pick<ShieldGatewayMethods, OptionalMethod>>> {
  /** Whether a desktop app answers. It never changes. */
  readonly available: boolean
}
