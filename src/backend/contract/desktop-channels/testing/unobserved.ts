const uncounted = { frameSent() {}, noticeSent() {} }
const traffic = { onInvoke() {}, onSlowInvoke() {}, frameCounterOf: () => uncounted }

/** For `InvokeOptions` in a test that counts nothing, and in which any page may be another computer's. */
export const unobservedInvokes = { ...traffic, hasRemoteSenders: () => true, shuttingDown: false }

/** The same for `connectDesktopPages`. */
export const unobservedPages = { traffic, hasRemoteSenders: () => true, isShuttingDown: () => false }
