import type { RelayRoute, StopEpoch } from '../records/index.ts'
import { ApiRequestError } from './api-requests.ts'
import type { OrvaneTavraApi } from './client.ts'

/** In seconds, the longest that the server holds an answer back. */
const LONGEST_WAIT = 25

/** Runs a callback with the API client of the signed-in owner. It may hide why the callback failed. */
export type WithApi = <Answer>(use: (api: OrvaneTavraApi) => Promise<Answer>) => Promise<Answer>

export type CloudServerClient = ReturnType<typeof createCloudServerClient>

/** What cloud tickets ask of the vault server. A refusal by the server fails as an `ApiRequestError` with its code. */
export function createCloudServerClient(withApi: WithApi) {
  if (typeof withApi !== 'function') throw new TypeError('An account session is required')

  async function ask<Answer>(call: (api: OrvaneTavraApi) => Promise<Answer>): Promise<Answer> {
    // Handed out as an answer, so that it can't be hidden: what the owner is told depends on the server's code.
    const reply = await withApi((api) =>
      call(api).then(
        (answer) => ({ answer }),
        (error) => {
          if (error instanceof ApiRequestError) return { refusal: error }
          throw error
        },
      ),
    )
    if ('refusal' in reply) throw reply.refusal
    return reply.answer
  }

  return Object.freeze({
    /** Returns how often the owner has stopped all agents. */
    stopEpoch({ signal }: { signal?: AbortSignal } = {}): Promise<StopEpoch> {
      return ask((api) => api.getStopEpoch({ signal }))
    },

    /** Completes as soon as the stop epoch is more than `since`, or with the same one after 25 seconds. */
    stopEpochWait({ since, signal }: { since: number; signal?: AbortSignal }): Promise<StopEpoch> {
      return ask((api) => api.getStopEpoch({ wait: LONGEST_WAIT, since, signal }))
    },

    /** The answer holds the route's token, which no later call returns. */
    createRelayRoute(route: { expiresAt: number | string | Date; installId?: string }): Promise<RelayRoute> {
      return ask((api) => api.createRelayRoute(route))
    },

    deleteRelayRoutesForInstall(installId: string): Promise<{ version: 1; deleted: number }> {
      return ask((api) => api.deleteRelayRoutesForInstall(installId))
    },

    deleteRelayRoute(routeId: string): Promise<{ version: 1; deleted: true }> {
      return ask((api) => api.deleteRelayRoute(routeId))
    },
  })
}
