import type { ShieldBrowserMethods, ShieldGatewayMethods } from '@orvane-tavra/desktop-bridge'

/**
 * What an older desktop app may lack. Whoever calls one of them looks first whether it is there. The methods for the browser in
 * which agents work are only there where it's switched on, and then all of them.
 */
export type OptionalMethod = 'unlock' | 'createCloudTicket'

/**
 * The calls by which the pages about Shield read and change everything they show.
 *
 * One that is refused fails with an error whose `message` is a sentence for the owner, and nothing else. Where there is no
 * desktop app, every call fails so.
 */
export interface ShieldGateway
  extends Readonly<Omit<ShieldGatewayMethods, OptionalMethod>>,
    Readonly<Partial<Pick<ShieldGatewayMethods, OptionalMethod>>>,
    Readonly<Partial<ShieldBrowserMethods>> {
  /** Whether a desktop app answers. It never changes. */
  readonly available: boolean
}
