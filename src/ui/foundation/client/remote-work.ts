import type { RequestMethod } from '#contract/requests/calls.ts'
import { createPageValue } from '../page-value.ts'

/** A request of this page that waits for a git host. */
export interface RemoteWork {
  kind: 'fetch' | 'pull' | 'push' | 'clone'
  /** The name by which the back end stops the work: a worktree's path, or the address of a clone. */
  place: string
  since: number
}

export const remoteWork = createPageValue<readonly RemoteWork[]>([])

type Send = (method: RequestMethod, args: unknown[]) => Promise<unknown>

const placeOf: Partial<Record<string, (args: unknown[]) => readonly [RemoteWork['kind'], unknown]>> = {
  'git.fetch': ([path]) => ['fetch', path],
  'git.pull': ([path]) => ['pull', path],
  'git.push': ([path]) => ['push', path],
  'git.cloneRepo': ([options]) => ['clone', (options as { url?: unknown }).url],
}

/** Wherever the request was made, the person can see that it goes on, and stop it. */
export const notingRemoteWork =
  (send: Send): Send =>
  (method, args) => {
    const [kind, place] = placeOf[method.name]?.(args) ?? []
    const answer = send(method, args)
    if (!kind || typeof place !== 'string') return answer
    const work = { kind, place, since: Date.now() }
    remoteWork.set([...remoteWork.read(), work])
    const end = () => remoteWork.set(remoteWork.read().filter((each) => each !== work))
    answer.then(end, end)
    return answer
  }
