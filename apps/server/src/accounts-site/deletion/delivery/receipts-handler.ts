import type { IncomingMessage, RequestListener } from 'node:http'
import { readJson } from '../../../http/bodies.ts'
import { PEER, peerIdentity } from '../../../http/peer-identity.ts'
import { route } from '../../../http/routes.ts'
import type { AppId } from '../../../memberships/app-memberships.ts'
import { AuthorityError } from '../../common/authority-error.ts'
import { siteJson } from '../../common/site-answers.ts'
import { MAX_BODY_BYTES } from '../../common/versioned-json.ts'
import type { DeletionCoordinator } from '../coordinator.ts'
import { peerHandler } from '../peer-handler.ts'
import { DELETION_ADAPTER_PATH } from '../tavra-adapter.ts'
import { type DeletionDelivery, wakeUnattended } from './delivery.ts'

interface ReceiptsOptions {
  coordinator: DeletionCoordinator
  /** Woken after each receipt, to finish a deletion that is complete with it. */
  delivery?: DeletionDelivery | null
  /** The application that each peer speaks for, by the name in its certificate. */
  peers: Readonly<Record<string, AppId>>
  identify?: (request: IncomingMessage) => string | null
}

/** Takes the receipts of applications that couldn't finish before they had to answer the instruction. */
export function createReceiptsHandler({
  coordinator,
  delivery,
  peers,
  identify = peerIdentity,
}: ReceiptsOptions): RequestListener {
  const apps = new Map(Object.entries(peers))

  async function takeReceipt(request: IncomingMessage, operationId = '') {
    const app = apps.get(identify(request) ?? '')
    if (!app) throw new AuthorityError('unauthorised')
    const operation = coordinator.submitReceipt(app, operationId, await readJson(request, MAX_BODY_BYTES))
    if (delivery) wakeUnattended(delivery.wake)
    return siteJson(200, operation)
  }

  return peerHandler(route('POST', `${DELETION_ADAPTER_PATH}/:operation([0-9a-f-]{36})/receipts`, PEER, takeReceipt))
}
