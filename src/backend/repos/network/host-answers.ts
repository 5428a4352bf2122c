import type { FetchIntent } from '#common/git/network.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { gitHostOf, probeHost, type GitHost, type HostAnswer } from './host-probe.ts'

/**
 * Knows which git hosts don't answer, as after a dropped VPN. Git itself waits for them for minutes, or for ever. The limit is
 * on silence alone: a transfer may take as long as it likes while its host answers.
 */
export interface HostAnswers {
  /** Finds the addresses whose host is silent. Nobody waits long for one that was so a moment ago. */
  findSilent(asked: Asked, intent: FetchIntent): Promise<string[]>
  /** Calls `onSilent` once one of them has fallen silent. */
  watch(asked: Asked, onSilent: (error: GitCommandError) => void): Disposable
}

interface Asked {
  addresses: readonly string[]
  /** Where git runs, whose settings may lead to the host through a proxy. */
  cwd: string
}

const hostAnswerTimes = {
  /** Most of what is asked of a host is over by then. */
  firstLookMs: 3_000,
  /** Doubles each time. */
  nextLookMs: 20_000,
  /** For the answer to one question; a host is silent when it leaves two in a row without. */
  answerMs: 4_000,
  /** For one that was silent a moment ago, when a person asks again. */
  shortAnswerMs: 1_000,
  /** Between two questions to a silent host, while somebody still wants it. */
  retryMs: 10_000,
  wantedForMs: 10 * 60_000,
}

class SilentHostError extends GitCommandError {
  override name = 'SilentHostError'
}

export const silentHostError = (name: string): GitCommandError =>
  new SilentHostError(
    'REMOTE_UNREACHABLE',
    `${name} doesn't answer. Check the connection, such as the VPN that it may need, and try again.`,
  )

export const isSilentHostError = (err: unknown): err is GitCommandError => err instanceof SilentHostError

export function createHostAnswers({
  mayAsk,
  probe = probeHost,
  times = hostAnswerTimes,
}: {
  /** False where a proxy stands between, so that only git can tell. */
  mayAsk: (host: GitHost, cwd: string) => Promise<boolean>
  probe?: typeof probeHost
  times?: typeof hostAnswerTimes
}): HostAnswers {
  /** When somebody last wanted each silent host, by its key. */
  const silent = new Map<string, { wantedAt: number }>()
  const questions = new Map<string, Promise<HostAnswer>>()

  /** Whoever asks at the same time gets the same answer. */
  function ask(host: GitHost, cwd: string, limitMs: number): Promise<HostAnswer> {
    const key = `${host.key} ${limitMs} ${cwd}`
    return questions.getOrInsertComputed(key, async () => {
      try {
        const answer = (await mayAsk(host, cwd)) ? await probe(host, limitMs) : 'unknown'
        if (answer === 'answers') silent.delete(host.key)
        return answer
      } catch {
        // Nobody waits for the questions that are asked in between, and the back end may end during one.
        return 'unknown'
      } finally {
        questions.delete(key)
      }
    })
  }

  function noteSilent(host: GitHost, cwd: string): void {
    if (silent.has(host.key)) return
    silent.set(host.key, { wantedAt: performance.now() })
    const askAgain = async () => {
      const state = silent.get(host.key)
      if (!state) return
      if (performance.now() - state.wantedAt > times.wantedForMs) silent.delete(host.key)
      else if ((await ask(host, cwd, times.answerMs)) === 'silent') setTimeout(askAgain, times.retryMs).unref()
    }
    setTimeout(askAgain, times.retryMs).unref()
  }

  async function isSilent(host: GitHost, cwd: string, intent: FetchIntent): Promise<boolean> {
    const state = silent.get(host.key)
    if (!state) return false
    state.wantedAt = performance.now()
    return intent === 'unattended' || (await ask(host, cwd, times.shortAnswerMs)) === 'silent'
  }

  return {
    async findSilent({ addresses, cwd }, intent) {
      const found = addresses.map(async (address) => {
        const host = gitHostOf(address)
        return host && (await isSilent(host, cwd, intent)) ? [address] : []
      })
      return (await Promise.all(found)).flat()
    },

    watch({ addresses, cwd }, onSilent) {
      const hosts = new Map(addresses.flatMap((address) => gitHostOf(address) ?? []).map((host) => [host.key, host]))
      let timer: NodeJS.Timeout | undefined
      let isOver = false
      let pauseMs = times.nextLookMs
      async function look() {
        for (const host of hosts.values()) {
          const isQuiet = async () => !isOver && (await ask(host, cwd, times.answerMs)) === 'silent'
          if ((await isQuiet()) && (await isQuiet()) && !isOver) {
            noteSilent(host, cwd)
            return onSilent(silentHostError(host.name))
          }
          // Once connected, ssh notices a dead connection itself, and servers ban whoever knocks often.
          if (host.protocol === 'ssh') hosts.delete(host.key)
        }
        if (isOver || hosts.size === 0) return
        timer = setTimeout(look, pauseMs).unref()
        pauseMs *= 2
      }
      if (hosts.size > 0) timer = setTimeout(look, times.firstLookMs).unref()
      return {
        [Symbol.dispose]() {
          isOver = true
          clearTimeout(timer)
        },
      }
    },
  }
}
