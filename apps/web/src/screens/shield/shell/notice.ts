/** What went wrong last: an action of the owner's, or reading how Shield stands. */
export interface Notice {
  kind: 'load' | 'action'
  message: string
}

/** Said of failures that bring no sentence of their own. */
export const NOT_DONE = "That didn't work."
export const NOT_REACHED = "tavra couldn't reach Shield."

export type NoticeEvent =
  { type: 'actionOk' | 'loadOk' | 'dismiss' } | { type: 'actionFailed' | 'loadFailed'; message?: string }

/** An action's failure stays until the owner goes on. No reading of how Shield stands removes it or takes its place. */
export function shieldNoticeReducer(notice: Notice | null, event: NoticeEvent): Notice | null {
  const isAction = notice?.kind === 'action'
  switch (event.type) {
    case 'actionFailed':
      return { kind: 'action', message: event.message || NOT_DONE }
    case 'loadFailed':
      return isAction ? notice : { kind: 'load', message: event.message || NOT_REACHED }
    case 'loadOk':
      return isAction ? notice : null
    default:
      return null
  }
}
