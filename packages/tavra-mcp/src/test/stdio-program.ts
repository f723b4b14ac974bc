/*
 * Serves the tools over stdio, answering from fixed test records.
 */
import { serveOrvaneTavraStdio } from '../transports/stdio.node.ts'
import { aToolService } from './tool-service.ts'

serveOrvaneTavraStdio({ service: aToolService() })
