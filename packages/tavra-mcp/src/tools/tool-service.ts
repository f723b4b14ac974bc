import type {
  AccessRequestStatusInput,
  CloudTicketStatusInput,
  DelegateInput,
  ListAccessInput,
  RecentActivityInput,
  RequestAccessInput,
  RevokeAccessInput,
  UseCredentialInput,
} from './tool-inputs.ts'
import type {
  AccessRequestStatusResult,
  CloudTicketStatusResult,
  DelegateResult,
  ListAccessResult,
  Profile,
  RecentActivityResult,
  RequestAccessResult,
  RevokeAccessResult,
  UseCredentialResult,
} from './tool-results.ts'

type Answer<T> = T | Promise<T>

/**
 * What answers an agent's tool calls, for the one agent that the connection belongs to.
 *
 * Arguments arrive checked against `tool-inputs.ts`. A method that fails throws `OrvaneTavraMcpError` with
 * words for the agent; of any other error the agent learns nothing. A tool whose method is missing doesn't
 * exist on the connection.
 */
export interface ToolService {
  profile(): Answer<Profile>
  listAccess(input: ListAccessInput): Answer<ListAccessResult>
  requestAccess(input: RequestAccessInput): Answer<RequestAccessResult>
  accessRequestStatus?(input: AccessRequestStatusInput): Answer<AccessRequestStatusResult>
  delegate?(input: DelegateInput): Answer<DelegateResult>
  /** A repeated call, such as a retry of the client, arrives with the `requestKey` of the first. */
  useCredential(input: UseCredentialInput & { requestKey: string }): Answer<UseCredentialResult>
  recentActivity(input: RecentActivityInput): Answer<RecentActivityResult>
  revokeAccess(input: RevokeAccessInput): Answer<RevokeAccessResult>
  cloudTicketStatus?(
    input: CloudTicketStatusInput,
  ): Answer<Partial<CloudTicketStatusResult> & Pick<CloudTicketStatusResult, 'status'>>
}
