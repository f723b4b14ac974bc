/** Decides the requests of local agents. The signed host of Agent Shield starts it, on Windows. */
import { runIsolatedOwnerWorker } from '../src/agent-shield/owner-worker/isolated-owner-worker.ts'

runIsolatedOwnerWorker(process.env)
