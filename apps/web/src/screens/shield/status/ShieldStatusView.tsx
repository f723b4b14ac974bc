/*
 * Draws the status page from one `StatusSummary`, which `shieldStatusSummary` computes on each
 * render from the snapshot and `now`. The parts below choose tags, picture, buttons and figures by
 * its fields, so the wording of the state is decided there and the look of it here. Nothing is
 * kept in state: clicks leave through `go`, `unlock` and `openRequest`, and the page changes when
 * new props arrive.
 */
import type { ReactNode } from 'react'
import { CallsElsewhere } from '../pieces/CallsElsewhere.tsx'
import { ShieldMark } from '../pieces/ShieldMark.tsx'
import { ShieldNote } from '../pieces/ShieldNote.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { requestSummary } from '../request/request-summary.ts'
import type { ViewProps } from '../shell/view-props.ts'
import { type StatusSummary, shieldStatusSummary } from './shield-status-summary.ts'

type StatusProps = Pick<ViewProps, 'data' | 'cloud' | 'now' | 'go' | 'openRequest' | 'unlock'>

/** The first page of Shield: how it stands, in one glance, and what to do about it. */
export function ShieldStatusView({ data, cloud, now, go, openRequest, unlock }: StatusProps) {
  const summary = shieldStatusSummary(data, now)
  // Only the first waiting request gets a banner; the next one takes its place once a new snapshot
  // has it in front. In the other modes there is none even if requests wait, so a locked Shield
  // leads to the unlock first.
  const request = summary.mode === 'on' ? data.pending[0] : undefined
  return (
    <>
      {request && <RequestBanner {...{ request, now, openRequest }} />}
      <section className="card hero" aria-labelledby="shield-status">
        <div>
          <h2 className="display" id="shield-status">
            {summary.head}
          </h2>
          <p className="quiet">{summary.line}</p>
          {summary.mode !== 'unknown' && <Tags summary={summary} />}
          <StatusActions {...{ go, unlock }} summary={summary} isAsked={request !== undefined} />
        </div>
        <span className="shield-window">
          <Mark summary={summary} />
        </span>
      </section>
      <Figures summary={summary} />
      <CallsElsewhere cloud={cloud} />
      <ShieldNote />
    </>
  )
}

/**
 * The first tag tells of the vault's lock, the second of Shield. While AI access is off `mode` is
 * still `on`, so the second tag has to look at `isPaused` as well to lose its accent.
 */
function Tags({ summary: { mode, isPaused, lockTag, shieldTag } }: { summary: StatusSummary }) {
  return (
    <p className="actions">
      <ShieldTag tone={mode === 'locked' ? 'warn' : 'ok'}>{lockTag}</ShieldTag>{' '}
      <ShieldTag tone={mode === 'off' || isPaused ? 'neutral' : 'accent'}>{shieldTag}</ShieldTag>
    </p>
  )
}

/**
 * The order counts. A paused Shield has the mode `on`, so without the second check it would be
 * drawn as working. After the first check only `off`, `locked` and `on` are left, and these are
 * passed on as the state.
 */
function Mark({ summary: { mode, isPaused } }: { summary: StatusSummary }) {
  if (mode === 'unknown') return <ShieldMark state="off" label="Empty shield outline" />
  if (isPaused) return <ShieldMark state="locked" label="AI access is off: shield greyed out" />
  return <ShieldMark state={mode} />
}

type RequestBannerProps = Pick<StatusProps, 'now' | 'openRequest'> & { request: StatusProps['data']['pending'][number] }

/**
 * For the kind `ask` the app and the provider are set in bold within a sentence; for other kinds
 * the summary's `title` is shown as it is. The button hands on the request itself, not its
 * summary.
 */
function RequestBanner({ request, now, openRequest }: RequestBannerProps) {
  const asked = requestSummary(request, now)
  return (
    <p className="banner banner-accent">
      <span>
        <span className="eyebrow">{asked.eyebrow}</span>
        <br />
        {asked.kind === 'ask' ? (
          <>
            <b>{asked.app}</b> wants to use <b>{asked.provider}</b>
          </>
        ) : (
          asked.title
        )}
      </span>
      <button type="button" className="button button-main" onClick={() => openRequest(request)}>
        Review request
      </button>
    </p>
  )
}

interface StatusActionsProps extends Pick<StatusProps, 'go' | 'unlock'> {
  summary: StatusSummary
  /** Whether an app waits for an answer, which comes first. */
  isAsked: boolean
}

/**
 * More than one block can show: with AI access off, `Go to AI access` stands before the two
 * buttons of the mode `on`.
 */
function StatusActions({ summary: { mode, isPaused, next }, isAsked, go, unlock }: StatusActionsProps) {
  // Keeps the page to one leading button at most. With `next` at `apps`, `See connected apps`
  // leads, but as soon as a request waits it turns plain and the banner's button leads instead.
  const look = (isNext: boolean) => (isNext && !isAsked ? 'button button-main' : 'button')
  // Unlocking is the only thing offered while locked, so without `unlock` the row would be empty.
  if (mode === 'locked' && !unlock) return null
  return (
    <div className="actions">
      {mode === 'unknown' && (
        <button type="button" className="button" onClick={() => go('turnon')}>
          What Shield does
        </button>
      )}
      {mode === 'off' && (
        <button type="button" className={look(true)} onClick={() => go('turnon')}>
          Turn on Shield
        </button>
      )}
      {mode === 'locked' && (
        <button type="button" className={look(true)} onClick={unlock}>
          Unlock Tavra
        </button>
      )}
      {isPaused && (
        <button type="button" className="button" onClick={() => go('access')}>
          Go to AI access
        </button>
      )}
      {mode === 'on' && (
        <>
          <button type="button" className={look(next === 'connect')} onClick={() => go('connect')}>
            Connect an AI app
          </button>
          <button type="button" className={look(next === 'apps')} onClick={() => go('apps')}>
            See connected apps
          </button>
        </>
      )}
    </div>
  )
}

/**
 * The values are finished texts, because an unknown figure is a dash and not a number. Only
 * `spentPct` is a number, for the bar, which is hidden from screen readers since `spentSub` beside
 * it says it in words.
 */
function Figures({ summary }: { summary: StatusSummary }) {
  return (
    <dl className={summary.mode === 'on' ? 'card figures' : 'card figures figures-dim'}>
      <Figure label="Connected apps" value={summary.apps}>
        <span className="note">{summary.appsSub}</span>
      </Figure>
      <Figure label="Calls today" value={summary.calls}>
        <span className="note">{summary.callsSub}</span>
      </Figure>
      <Figure label="Spent today" value={summary.spent}>
        <progress className="bar" max="100" value={summary.spentPct} aria-hidden="true" />{' '}
        <span className="note">{summary.spentSub}</span>{' '}
        {summary.uncosted && <span className="note">{summary.uncosted}</span>}
      </Figure>
    </dl>
  )
}

function Figure({ label, value, children }: { label: string; value: string; children: ReactNode }) {
  return (
    <div>
      <dt className="eyebrow">{label}</dt>
      <dd>
        <b>{value}</b> {children}
      </dd>
    </div>
  )
}
