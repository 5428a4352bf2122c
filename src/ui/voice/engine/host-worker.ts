import type { HostBridge } from '#contract/desktop-channels/host-bridge.ts'

type Refusal = 'resolver-threw' | 'empty-result' | 'invalid-result'

/**
 * The URL to start a worker from. Where the application caches models for all of its windows, the URL says so. Any
 * other answer of the application is ignored.
 */
export function toHostCachedWorkerUrl(
  url: string,
  host: Pick<HostBridge, 'voiceRuntime'> | undefined,
  report: (reason: Refusal, answer?: unknown) => void = () => {},
): string {
  const runtime = host?.voiceRuntime
  if (!runtime?.resolveHostCachedWorkerUrl) return url
  const refuse = (reason: Refusal, answer?: unknown): never => {
    report(reason, answer)
    throw new Error(`The speech worker has no address: ${reason}`)
  }
  let answer: string | undefined
  try {
    answer = runtime.resolveHostCachedWorkerUrl(url)
  } catch {
    return refuse('resolver-threw')
  }
  if (!answer) return refuse('empty-result')
  const expected = new URL(url, location.href)
  expected.searchParams.set('host-model-cache', '1')
  return URL.parse(answer, location.href)?.href === expected.href ? answer : refuse('invalid-result', answer)
}
