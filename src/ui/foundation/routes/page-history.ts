import { createHashHistory, type RouterHistory } from '@tanstack/react-router'

/** Going back or forward may lead nowhere, and then nobody hears of it. */
const longestMoveMs = 500

/**
 * The browser takes a moment to go back. It would then also leave again what was navigated to meanwhile, so that waits
 * until the browser is there.
 */
export function createPageHistory(): RouterHistory {
  const history = createHashHistory()
  const { go, back, forward, push } = history
  let waiting: (() => void)[] | undefined

  function expectMove() {
    if (waiting) return
    waiting = []
    const arrival = new AbortController()
    const arrive = () => {
      arrival.abort()
      clearTimeout(timer)
      const navigations = waiting
      waiting = undefined
      navigations?.forEach((navigate) => navigate())
    }
    const timer = setTimeout(arrive, longestMoveMs)
    window.addEventListener('popstate', arrive, { signal: arrival.signal })
  }
  const afterExpecting =
    <Args extends unknown[]>(move: (...args: Args) => void) =>
    (...args: Args) => {
      expectMove()
      move(...args)
    }
  return Object.assign(history, {
    go: afterExpecting(go),
    back: afterExpecting(back),
    forward: afterExpecting(forward),
    push(...address: Parameters<typeof push>) {
      if (waiting) waiting.push(() => push(...address))
      else push(...address)
    },
  })
}
