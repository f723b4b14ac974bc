/*
 * Renders the audit log in a browser page and checks its rows, its requests for filtered events,
 * its messages, the exported file and the drawing in parts. The Log wrapper owns the choice, so a
 * click goes out through onChooseAudit and comes back as the auditChoice prop. Cases that depend
 * on an answer pass their own listAgentAudit, and those that read an export call keepFiles before
 * the click. Unless a case brings its own events, it works on AUDIT, which runs from the newest
 * event to the oldest.
 */
import type { VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { agentTargets } from '../targets/agent-targets.tsx'
import { agentCalls, anApproval, anEvent, inHours, LIBRARY, NOW, RAIL } from '../test/agent-records.ts'
import { AuditLogSection } from './AuditLogSection.tsx'
import { formatAgentTime } from './agent-time.ts'
import { ALL_EVENTS } from './audit-choices.ts'

// Real time comes back after the export case has set the clock, and the spies on URL and on the
// anchor's click are removed, so that no case sees what another one replaced.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Serves both as the start of run-1 and as the last change of the library login, so the two
 * moments are exactly equal.
 */
const started = inHours(-1)
const targets = agentTargets([RAIL, { ...LIBRARY, payload: { ...LIBRARY.payload, updatedAt: started } }])
/**
 * One array for all renders. A default of [] among the parameters would make a new one each time
 * and change the identity of the prop.
 */
const NO_APPROVALS: readonly VaultApproval[] = []
/**
 * Three events make two runs. The first has no run id and stands alone. The other two share run-1
 * and lie 9000 ms apart, which the list shows as "9 s". They name different targets, so that run
 * lists two items.
 */
const AUDIT = [
  anEvent({
    id: 'asked',
    createdAt: inHours(0),
    runId: '',
    agentId: 'tax-helper',
    targetId: 'library',
    status: 'awaiting_approval',
    eventType: 'approval.requested',
  }),
  anEvent({ id: 'finished', createdAt: new Date(Date.parse(started) + 9000).toISOString() }),
  anEvent({
    id: 'started',
    createdAt: started,
    eventType: 'execution.started',
    status: 'running',
    targetType: 'vault',
  }),
]

interface LogProps {
  audit?: readonly VaultAuditEvent[]
  approvals?: readonly VaultApproval[]
  calls?: ReturnType<typeof agentCalls>
  onError?: (message: string) => void
}

/**
 * Plays the part of the parent that keeps the choice. Changes are merged into the choice so far,
 * so choosing an agent leaves the filter, the range and the view as they were.
 */
function Log({ audit = AUDIT, approvals = NO_APPROVALS, calls = agentCalls(), onError = () => {} }: LogProps) {
  // The default for calls makes a new object at each render. The state keeps the first one, so
  // later renders hand down the same calls.
  const [stableCalls] = useState(calls)
  const [auditChoice, setAuditChoice] = useState(ALL_EVENTS)
  return (
    <AuditLogSection
      calls={stableCalls}
      data={{ audit, approvals }}
      targets={targets}
      now={NOW}
      auditChoice={auditChoice}
      onChooseAudit={(changes) => setAuditChoice({ ...auditChoice, ...changes })}
      onError={onError}
    />
  )
}

/**
 * A locator looks for its element only when it is used, so these can stand here before anything is
 * rendered.
 */
const button = (name: string) => page.getByRole('button', { name })
const rows = page.getByRole('listitem')
const status = page.getByRole('status')

// The row of tax-helper shows no separate id because its name is the same as its id. Gemini has a
// name of its own, so its row shows the id as well.
it('shows what agents did run by run, or event by event', async () => {
  await render(<Log />)
  await expect
    .element(rows.nth(0))
    .toHaveTextContent(
      `tax-helper use Fremantle Library catalogue.fremantlelibrary.example1 event · under 1 sWaiting for you${formatAgentTime(AUDIT[0]!.createdAt)}`,
    )
  await expect
    .element(rows.nth(1))
    .toHaveTextContent(
      `Gemini use Northline Rail, Entire vaultgemini-orvane-tavra · 2 events · 9 s · run-1Finished${formatAgentTime(started)}`,
    )

  // In this group any arrow leads to the other view.
  await page.getByRole('radio', { name: 'By run' }).click()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(page.getByRole('radio', { name: 'Every event' })).toHaveFocus()
  await expect.element(page.getByRole('row').nth(0)).toHaveTextContent('TimeWhoWhatItemResult')
  // Row 0 is the header, so row 3 is the oldest event. It was recorded as running, but the table
  // says Finished because a later event of run-1 ended the run.
  await expect
    .element(page.getByRole('row').nth(3))
    .toHaveTextContent(`${formatAgentTime(started)}Gemini gemini-orvane-tavraUSE · startedEntire vaultFinished`)
})

it('asks the server only for what the owner chooses', async () => {
  // The answer holds one event and AUDIT makes two rows, so the second row disappears once the
  // answer is drawn.
  const calls = agentCalls({ listAgentAudit: vi.fn(async () => AUDIT.slice(0, 1)) })
  await render(<Log calls={calls} />)
  await expect.element(rows.nth(1)).toBeVisible()
  // While nothing is chosen, the log shows the events it was given and needs no request.
  expect(calls.listAgentAudit).not.toHaveBeenCalled()

  await button('Show denied events').click()
  await expect.element(button('Show denied events')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(rows.nth(1)).not.toBeInTheDocument()
  expect(calls.listAgentAudit).toHaveBeenLastCalledWith(500, { result: 'denied' })

  // The answer on screen names only tax-helper, yet Gemini must still be on offer.
  await page.getByText('All agents, all dates').click()
  await button('Gemini').click()
  await page.getByRole('radio', { name: '7 days' }).click()
  await expect.element(page.getByText('Gemini, 7 days')).toBeVisible()
  // The filter chosen first is still part of the request after the agent and the range. The exact
  // start of the range is checked with auditQuery, so any text will do here.
  expect(calls.listAgentAudit).toHaveBeenLastCalledWith(500, {
    result: 'denied',
    agent: 'gemini-orvane-tavra',
    from: expect.any(String),
  })
})

// Event 1 was asked for and its approval was used, and event 3 only says that the agent had to
// ask, so neither is listed. Event 2 counts because the owner denied its approval, and event 4
// because the server refused it.
it('lists as denied what the owner or the server has denied, and nothing that only had to be asked for', async () => {
  const asked = { eventType: 'approval.requested', status: 'awaiting_approval' } as const
  const refused = { eventType: 'grant.consume_failed', status: 'denied' } as const
  const events = [
    anEvent({ ...asked, id: '1', approvalId: 'given', targetId: 'given' }),
    anEvent({ ...asked, id: '2', approvalId: 'refused', targetId: 'library', createdAt: inHours(-2) }),
    anEvent({ ...refused, id: '3', detail: 'approval required; source {}', targetId: 'told to ask' }),
    anEvent({ ...refused, id: '4', detail: 'passport_never', createdAt: inHours(-1) }),
  ]
  const approvals = [anApproval({ id: 'given', status: 'consumed' }), anApproval({ id: 'refused', status: 'denied' })]
  const files = keepFiles()
  // Compares the recorded status, so a request for denied events brings events 3 and 4 but not
  // event 2, which is recorded as awaiting_approval. Its approval is what turns it into a denied
  // one.
  const listAgentAudit: AgentCalls['listAgentAudit'] = async (_limit, filters) =>
    events.filter(({ status }) => status === filters?.result)
  await render(<Log audit={events} approvals={approvals} calls={agentCalls({ listAgentAudit })} />)
  await page.getByRole('radio', { name: 'Every event' }).click()
  await button('Show denied events').click()
  const lines = page.getByRole('row')
  // Event 4 is an hour old and event 2 two hours, so event 4 comes first although it was given
  // last.
  await expect.element(lines.nth(1)).toMatchTextContent(/was refusedNorthline RailDenied$/)
  await expect.element(lines.nth(2)).toMatchTextContent(/asked for approvalFremantle LibraryDenied$/)
  // The header and two events.
  expect(lines.elements()).toHaveLength(3)

  await button('Export audit log').click()
  const file = await files[0]!.text()
  // Picks the neighbouring type and status out of each line. The file keeps the status as
  // recorded, so event 2 is awaiting_approval here while the table calls it Denied.
  expect(file.match(/(?<=,)\w+\.\w+,\w+/g)).toEqual([
    'grant.consume_failed,denied',
    'approval.requested,awaiting_approval',
  ])
})

// The first run starts at the very moment of the login's last change, which still counts as
// unchanged. The earlier one starts a tenth of an hour before it, so its row goes from the label
// straight to the agent id, with no site between.
it('names the site of a login only where the login is still what it was', async () => {
  const use = anEvent({ targetId: 'library', createdAt: started })
  const earlier = anEvent({ id: 'earlier', runId: 'run-0', targetId: 'library', createdAt: inHours(-1.1) })
  await render(<Log audit={[use, earlier]} />)
  await expect.element(rows.nth(0)).toMatchTextContent('use Fremantle Library catalogue.fremantlelibrary.examplegemini')
  await expect.element(rows.nth(1)).toMatchTextContent('use Fremantle Librarygemini')
})

it('drops an answer that another choice has overtaken', async () => {
  // Keeps the resolver of each request in the order of asking, so the case can answer the second
  // request before the first.
  const answers: ((events: VaultAuditEvent[]) => void)[] = []
  const listAgentAudit = vi.fn(() => new Promise<VaultAuditEvent[]>((resolve) => answers.push(resolve)))
  await render(<Log calls={agentCalls({ listAgentAudit })} />)
  await button('Show CLI events').click()
  await expect.element(status).toHaveTextContent('Loading filtered events…')
  await expect.element(button('Export audit log')).toBeDisabled()
  await button('Show MCP events').click()

  answers[1]!([])
  await expect.element(status).toHaveTextContent('No events match these filters')
  // The late answer to the CLI request has events in it. If it were taken, rows would replace the
  // message.
  answers[0]!(AUDIT)
  // The message is already there, so the next check would pass at once. The pause gives a wrongly
  // accepted answer time to be drawn.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await expect.element(status).toHaveTextContent('No events match these filters')
})

it('says why chosen events can’t be shown, and reads again at the next choice', async () => {
  // Only the first request fails. Later ones bring AUDIT, whose two runs give the second row that
  // is awaited at the end.
  const listAgentAudit = vi.fn(async () => AUDIT).mockRejectedValueOnce(new Error('The server can’t be reached.'))
  const onError = vi.fn()
  await render(<Log calls={agentCalls({ listAgentAudit })} onError={onError} />)
  await button('Show CLI events').click()
  await expect.element(status).toHaveTextContent('No events match these filters')
  expect(onError).toHaveBeenCalledExactlyOnceWith('The server can’t be reached.')
  await button('Show MCP events').click()
  await expect.element(rows.nth(1)).toBeVisible()
})

it('shows nothing of an earlier reading when the owner comes back to a choice', async () => {
  // The first request is answered with no events, and later ones stay open for good. If the first
  // answer were kept for the second visit to CLI, the status would say that nothing matches
  // instead of loading.
  const listAgentAudit = vi.fn(() => new Promise<VaultAuditEvent[]>(() => {})).mockResolvedValueOnce([])
  await render(<Log calls={agentCalls({ listAgentAudit })} />)
  await button('Show CLI events').click()
  await expect.element(status).toHaveTextContent('No events match these filters')
  await button('Show all events').click()
  await button('Show CLI events').click()
  await expect.element(status).toHaveTextContent('Loading filtered events…')
})

// A log without events gets its own message even under a filter, not the one about filters that
// match nothing.
it('says that nothing has happened, whatever is chosen', async () => {
  await render(<Log audit={[]} />)
  await button('Show denied events').click()
  await expect.element(page.getByText('Nothing has used your logins yet')).toBeVisible()
  await expect.element(button('Export audit log')).toBeDisabled()
  await expect.element(page.getByRole('group', { name: 'Filter by agent' })).not.toBeInTheDocument()
})

// Run-1 has one start, and it carries an approval. Run-2 carries one too, but nothing was started
// in it. Run-3 has two starts and only one is approved, so it isn't called approved either.
it('says which uses the owner approved', async () => {
  const use = anEvent({ eventType: 'execution.started', status: 'running', approvalId: 'approval-1' })
  const asked = anEvent({ eventType: 'approval.requested', approvalId: 'approval-2', runId: 'run-2' })
  // Gives the two copies ids of their own, "0" and "1", and puts them in the same run.
  const both = [use, { ...use, approvalId: null }].map((event, id) => ({ ...event, id: `${id}`, runId: 'run-3' }))
  await render(<Log audit={[use, asked, ...both]} />)
  await expect.element(rows.nth(0)).toMatchTextContent('1 event · under 1 s · you approved it · run-1')
  await expect.element(rows.nth(1)).toMatchTextContent('1 event · under 1 s · run-2')
  await expect.element(rows.nth(2)).toMatchTextContent('2 events · under 1 s · run-3')
})

// Only the start of run-1 is left, an hour old and without an end. Both views say No result, while
// the export still has the recorded running.
it('doesn’t call a use running that got no result in time, and saves what the server has recorded', async () => {
  const files = keepFiles()
  await render(<Log audit={AUDIT.slice(2)} />)
  await expect.element(rows.nth(0)).toMatchTextContent(/run-1No result/)
  await page.getByRole('radio', { name: 'Every event' }).click()
  await expect.element(page.getByRole('row').nth(1)).toMatchTextContent(/startedEntire vaultNo result/)
  await button('Export audit log').click()
  expect(await files[0]!.text()).toContain('execution.started,running')
})

/**
 * Collects the blobs that an export makes, so that their text can be read. The array is filled
 * later, at the click, so call this before exporting.
 */
function keepFiles() {
  const files: Blob[] = []
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => {
    files.push(file as Blob)
    return 'blob:audit'
  })
  return files
}

it('offers the shown events as a file with the day of the export', async () => {
  // Without fake timers this changes only the date, so waiting still works. The moment is already
  // the 6th in zones well ahead of UTC, and the year isn't that of NOW: the file name takes the
  // UTC day from the clock.
  vi.setSystemTime('2025-03-05T23:59:00.000Z')
  const files = keepFiles()
  let name = ''
  // Has to be a function with its own `this`, which is the clicked link. Replacing click also
  // keeps the browser from downloading anything.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    name = this.download
  })
  await render(<Log calls={agentCalls({ listAgentAudit: async () => AUDIT.slice(0, 1) })} />)
  await button('Show CLI events').click()
  // Waits until the filtered answer is drawn, because the export holds what is shown at that
  // moment.
  await expect.element(rows.nth(1)).not.toBeInTheDocument()
  await button('Export audit log').click()
  expect(name).toBe('orvane-tavra-agent-audit-2025-03-05.csv')
  // The header, one event and an empty text, since the last line ends with a line break too.
  expect((await files[0]!.text()).split('\r\n')).toEqual([
    expect.stringMatching(/^createdAt,agentId/),
    expect.stringContaining('tax-helper'),
    '',
  ])
})

// The list grows from 50 runs to 100 and then to 120, so the button first says 70 left and then
// 20.
it('draws a long log in parts, and keeps the focus when the last one is there', async () => {
  const audit = Array.from({ length: 120 }, (_, index) => anEvent({ id: `event-${index}`, runId: `run-${index}` }))
  await render(<Log audit={audit} />)
  await button('Show more (70 left)').click()
  expect(rows.elements()).toHaveLength(100)
  await button('Show more (20 left)').click()
  await expect.element(rows.nth(119)).toBeInTheDocument()
  // The button goes away with the last part. Without help the browser would then drop the focus to
  // the body.
  expect(document.activeElement).not.toBe(document.body)
})
