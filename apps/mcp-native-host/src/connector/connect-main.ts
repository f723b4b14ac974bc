/** The program from which the connector is built. No other module here starts anything. */
import { homedir } from 'node:os'
import { runConnector } from './connector.ts'

await runConnector(process.argv[1]!, process.argv.slice(2), { home: homedir(), env: process.env })
