/**
 * The pages about agents, each with its code. An open vault fetches them when it has nothing else to do, and sooner where
 * the address leads to one of them.
 */
export const loadAgentsPanel = async () => ({ default: (await import('./AgentsPanel.tsx')).AgentsPanel })
export const loadApprovals = async () => ({ default: (await import('./ApprovalsPlace.tsx')).ApprovalsPlace })
export const loadConsent = async () => ({ default: (await import('../consent/ConsentPlace.tsx')).ConsentPlace })
