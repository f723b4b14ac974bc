/** Builds the connector into the public files of the web app, which then offers it for download. */
import { join } from 'node:path'
import { buildConnector } from '../src/connector/release/build-connector.ts'

await buildConnector(join(import.meta.dirname, '../../web/public/connect'))
