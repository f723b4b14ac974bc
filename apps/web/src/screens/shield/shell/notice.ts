/** What went wrong last: an action of the owner's, or reading how Shield stands. */
export interface Notice {
  kind: 'load' | 'action'
  message: string
}

export type NoticeEvent =
  { type: 'actionOk' | 'loadOk' | 'dismiss' } | { type: 'actionFailed' | 'loadFailed'; message?: string }

/** An action's failure stays until the owner goes on. No reading of how Shield stands removes it or takes its place. */
export function shieldNoticeReducer(notice: Notice | null, event: NoticeEvent): Notice | null {
  const isAction = notice?.kind === 'action'
  switch (event.type) {
    case 'actionFailed':
      return { kind: 'action', message: event.message || "That didn't work." }
    case 'loadFailed':
      return isAction ? notice : { kind: 'load', message: event.message || "tavra couldn't reach Shield." }
    case 'loadOk':
      return isAction ? notice : null
    default:
      return null
  }
}
