const thisMachine = ['localhost', '127.0.0.1']

/** The hosts that are reached without a proxy, and this machine with them: no proxy leads back to it. */
export function addThisMachine(noProxy = ''): string {
  if (noProxy.trim() === '*') return noProxy
  const named = noProxy.split(/[\s,]+/).filter(Boolean)
  return [...new Set([...named, ...thisMachine])].join(',')
}

/**
 * Whoever sets a proxy, here or in an agent's own settings, rarely thinks of this machine. The agent would send the requests
 * that are for Orvane's own ports to the proxy, and their tokens along.
 */
export function reachThisMachineDirectly<Env extends NodeJS.ProcessEnv>(env: Env): Env {
  const { NO_PROXY: upper, no_proxy: lower } = env
  // Programs differ in which of the two they read first.
  return { ...env, NO_PROXY: addThisMachine(upper ?? lower), no_proxy: addThisMachine(lower ?? upper) }
}
