import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import { clipText } from '#common/text/clip-text.ts'

/** One conversation of an agent program, as its hook events show it. Times are milliseconds. */
export interface NativeHookRun {
  adapterId: string
  adapterName: string
  conversationId: string
  startedAt: number
  lastSeenAt: number
  busy: boolean
  promptExcerpt?: string
  transcriptPath?: string
}

/** The runs by their `nativeHookRunKey`. */
export type NativeHookRuns = Map<string, NativeHookRun>

/** The event from which a run's state is read. Events of other types only show that the program lives. */
export interface NativeHookRunEvent {
  type: 'session_end' | 'prompt_submitted' | 'activity' | 'idle' | 'turn_interrupted' | (string & {})
  /** The agent program's id of its conversation. */
  sessionId: string
  transcriptPath?: string
  prompt?: string
}

export type NativeHookRunChange =
  | { change: 'started' | 'updated' | 'ended'; run: NativeHookRun }
  | { change: 'unchanged'; run?: NativeHookRun }

const maxExcerptLength = 120

const busyAfter = new Map<string, boolean>([
  ['prompt_submitted', true],
  ['activity', true],
  ['idle', false],
  ['turn_interrupted', false],
])

export function nativeHookRunKey(adapterId: string, conversationId: string): string {
  return JSON.stringify([adapterId, conversationId])
}

/** Applies one hook event to the table of runs. */
export function reduceNativeHookRun(
  runs: NativeHookRuns,
  { adapterId, adapterName }: { adapterId: string; adapterName: string },
  event: NativeHookRunEvent,
  at: number,
): NativeHookRunChange {
  const conversationId = event.sessionId
  const key = nativeHookRunKey(adapterId, conversationId)
  const before = runs.get(key)
  if (event.type === 'session_end') {
    runs.delete(key)
    return before ? { change: 'ended', run: before } : { change: 'unchanged' }
  }

  const run: NativeHookRun = before
    ? { ...before, lastSeenAt: at }
    : { adapterId, adapterName, conversationId, startedAt: at, lastSeenAt: at, busy: false }
  if (event.transcriptPath) run.transcriptPath = event.transcriptPath
  run.busy = busyAfter.get(event.type) ?? run.busy
  const excerpt = event.type === 'prompt_submitted' ? excerptOf(event.prompt ?? '') : ''
  if (excerpt) run.promptExcerpt = excerpt
  runs.set(key, run)

  if (!before) return { change: 'started', run }
  const isSame = before.busy === run.busy && before.promptExcerpt === run.promptExcerpt
  return { change: isSame ? 'unchanged' : 'updated', run }
}

function excerptOf(prompt: string): string {
  return clipText(stripInjectedContext(prompt).replace(/\s+/g, ' ').trim(), maxExcerptLength)
}
