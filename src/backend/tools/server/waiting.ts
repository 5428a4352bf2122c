/** The longest that a tool waits. Several agent programs give a call up after a minute. */
export const maxWaitSeconds = 50
