/** Loads the code for the cryptography of sharing, when a view first needs it. */
export async function sharingWorkflow() {
  try {
    return await import('@orvane-tavra/web-core/sharing-workflow')
  } catch (cause) {
    throw new Error("Sharing can't be loaded. Check your connection and try again.", { cause })
  }
}
