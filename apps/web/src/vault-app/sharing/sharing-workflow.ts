/** Loads the code for the cryptography of sharing, when a view first needs it. */
export const sharingWorkflow = () => import('@orvane-tavra/web-core/sharing-workflow')
