const thisMachine = ['localhost', '127.0.0.1']

/** Adds this machine to the hosts that are reached without a proxy, since no proxy leads back to it. */
export function addThisMachine(noProxy = ''): string {
  if (noProxy.trim() === '*') return noProxy
  const named = noProxy.split(/[\s,]+/).filter(Boolean)
  return [...new Set([...named, ...thisMachine])].join(',')
}

/**
 * Lets programs reach this machine without their proxy. Whoever sets a proxy, here or in an agent's own settings,
 * rarely thinks of this machine, and the agent would send the requests to Orvane's own ports to the proxy, along with
 * their tokens.
 */
export function reachThisMachineDirectly<Env extends NodeJS.ProcessEnv>(env: Env): Env {
  const { NO_PROXY: upper, no_proxy: lower } = env
  // Programs differ in which of the two they read first.
  return { ...env, NO_PROXY: addThisMachine(upper ?? lower), no_proxy: addThisMachine(lower ?? upper) }
}
