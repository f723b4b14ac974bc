export {
  type ApiOptions,
  ApiRequestError,
  type ApiRequestOptions,
  type HttpTransport,
} from './api-requests.ts'
export { OrvaneTavraApi } from './client.ts'
export * from './sync-state.ts'
