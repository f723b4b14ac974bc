/** Signs a built connector, for the job that publishes releases. */
import { runSignRelease } from '../src/connector/release/sign-release.ts'

process.exitCode = await runSignRelease(process.argv.slice(2), process.env)
