/** Runs a downloaded connector if a trusted publisher has signed it. */
import { runTrustedConnect } from '../src/connector/release/launch-connector.ts'

process.exitCode = await runTrustedConnect(process.argv.slice(2))
