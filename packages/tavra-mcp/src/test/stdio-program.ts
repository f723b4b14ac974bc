import { serveOrvaneTavraStdio } from '../stdio.node.ts'
import { aToolService } from './tool-service.ts'

serveOrvaneTavraStdio({ service: aToolService() })
