/** The program from which the connector is built. No other module here starts anything. */
import { runConnector } from './connector.ts'

await runConnector(process.argv[1]!, process.argv.slice(2), process.env)
