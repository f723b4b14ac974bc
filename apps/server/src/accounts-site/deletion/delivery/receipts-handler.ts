import type { IncomingMessage, RequestListener } from 'node:http'
import { readJson } from '../../../http/bodies.ts'
import type { AppId } from '../../../store/app-memberships.ts'
import { peerIdentity } from '../../back-channel/peer-identity.ts'
import { MAX_BODY_BYTES } from '../../bodies.ts'
import { AuthorityError } from '../../errors.ts'
import type { DeletionCoordinator } from '../coordinator.ts'
import { assertPosted, peerHandler } from '../peer-handler.ts'
import { DELETION_ADAPTER_PATH } from '../tavra-adapter.ts'
import { type DeletionDelivery, wakeUnattended } from './delivery.ts'

interface ReceiptsOptions {
  coordinator: DeletionCoordinator
  /** Finishes what the receipt completes. */
  delivery?: DeletionDelivery | null
  /** The application that each peer speaks for, by the name in its certificate. */
  peers: Readonly<Record<string, AppId>>
  identify?: (request: IncomingMessage) => string | null
}

const PATH = new RegExp(`^${DELETION_ADAPTER_PATH}/([0-9a-f-]{36})/receipts$`)

/** Takes the receipts of applications that need longer than an answer may take. */
export function createReceiptsHandler({
  coordinator,
  delivery,
  peers,
  identify = peerIdentity,
}: ReceiptsOptions): RequestListener {
  const apps = new Map(Object.entries(peers))

  return peerHandler(async (request) => {
    const [operationId] = assertPosted(request, PATH) as [string]
    const app = apps.get(identify(request) ?? '')
    if (!app) throw new AuthorityError('unauthorised')
    const operation = coordinator.submitReceipt(app, operationId, await readJson(request, MAX_BODY_BYTES))
    if (delivery) wakeUnattended(delivery.wake)
    return operation
  })
}
