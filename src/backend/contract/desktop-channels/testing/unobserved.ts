const uncounted = { frameSent() {}, noticeSent() {} }
const traffic = { onInvoke() {}, onSlowInvoke() {}, frameCounterOf: () => uncounted }

/** The part of `InvokeOptions` for a test that counts nothing, and in which any page may be another computer's. */
export const unobservedInvokes = { ...traffic, hasRemoteSenders: () => true, shuttingDown: false }

/** The part of the options of `connectDesktopPages` for such a test. */
export const unobservedPages = { traffic, hasRemoteSenders: () => true, isShuttingDown: () => false }
