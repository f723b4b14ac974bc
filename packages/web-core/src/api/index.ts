export { type ApiOptions, ApiRequestError, type ApiRequestOptions } from './api-requests.ts'
export { OrvaneTavraApi } from './client.ts'
export * from './send-request.ts'
export * from './sync-state.ts'
