import { preloadHighlighter, registerCustomTheme } from '@pierre/diffs'
import { useWorkerPool, WorkerPoolContextProvider } from '@pierre/diffs/react'
import type { WorkerPoolManager } from '@pierre/diffs/worker'
// oxlint-disable-next-line import/default -- the bundler makes it
import HighlightWorker from '@pierre/diffs/worker/worker.js?worker'
import { useEffect, useMemo, type ReactNode } from 'react'
import type { Polarity } from '#common/themes/files/listed-theme.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTheme } from '../apply/theme-provider.tsx'
import type { HighlighterTheme } from '../syntax/highlighter-theme.ts'
import { trimRenderCaches } from './render-caches.ts'

type ThemePair = Record<Polarity, string>

const poolOptions = {
  workerFactory: () => new HighlightWorker(),
  poolSize: 2,
  // A pool whose workers failed stays without colours. While many agents work, a worker takes its time to start.
  workerInitializationTimeout: 120_000,
  mainThreadMaxCharacters: 50_000,
}

const idleLimitMs = 2000
const trimDelayMs = 1000

/** Highlights the diffs and files inside. The renderer is large: import this lazily, with the views that need it. */
export function DiffRenderProvider({ children }: { children: ReactNode }) {
  const { highlighter } = useTheme()
  const theme = useMemo(() => registerThemePair(highlighter), [highlighter])
  return (
    <WorkerPoolContextProvider
      poolOptions={poolOptions}
      highlighterOptions={{ theme, useTokenTransformer: true, preferredHighlighter: 'highlights' }}
    >
      <PoolCare theme={theme} />
      {children}
    </WorkerPoolContextProvider>
  )
}

function PoolCare({ theme }: { theme: ThemePair }) {
  const pool = useWorkerPool()
  useEffect(() => pool && warmUpHighlighter(pool, theme), [pool, theme])
  useEffect(() => pool && keepCachesTrimmed(pool), [pool])
  return null
}

const pairs = new Map<string, ThemePair>()

/**
 * Colours are style variables, so themes differ only in slants and weights. Those that agree in them share one pair, and
 * a change between them highlights nothing anew.
 */
function registerThemePair(theme: HighlighterTheme): ThemePair {
  const style = JSON.stringify(theme.style)
  const known = pairs.get(style)
  if (known) return known
  const pair = { dark: `orvane-${pairs.size}-dark`, light: `orvane-${pairs.size}-light` }
  for (const appearance of ['dark', 'light'] as const) {
    const name = pair[appearance]
    registerCustomTheme(name, async () => ({ ...theme, name, appearance }), 'zed')
  }
  pairs.set(style, pair)
  return pair
}

/** Answers the function that cancels the load, unless that has begun. */
export function warmUpHighlighter(pool: WorkerPoolManager, theme: ThemePair): (() => void) | undefined {
  logFailure('giving the diff renderer its theme', pool.setRenderOptions({ theme }))
  if (pool.isInitialized()) return undefined
  const options = { themes: [theme.dark, theme.light], langs: [], preferredHighlighter: pool.getPreferredHighlighter() }
  // The first view loads it again, and reports what fails.
  const load = () => void preloadHighlighter(options).catch(() => {})
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(load, 0)
    return () => clearTimeout(timer)
  }
  const request = requestIdleCallback(load, { timeout: idleLimitMs })
  return () => cancelIdleCallback(request)
}

function keepCachesTrimmed(pool: WorkerPoolManager): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const unsubscribe = pool.subscribeToStatChanges(() => {
    timer ??= setTimeout(() => {
      timer = undefined
      trimRenderCaches(pool)
    }, trimDelayMs)
  })
  return () => {
    unsubscribe()
    clearTimeout(timer)
  }
}
