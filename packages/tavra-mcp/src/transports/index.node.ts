export * from './index.ts'
export {
  createStaticBearerAuthenticator,
  createStaticBearerSetAuthenticator,
  type StaticBearerClient,
} from './static-bearer.node.ts'
export { serveOrvaneTavraStdio } from './stdio.node.ts'
