/*
 * Runs the agent as a conversation in a terminal. Each typed line is kept, turned into steps by
 * `findSteps` and played by `follow`, with a client that draws updates on the screen and puts
 * requests to the person. Hook events are posted along the way and awaited, so they arrive in the
 * order of the work. The key handlers and the main loop share `turn` and `isWorking`, which tell
 * whether Ctrl+C cancels the current turn or closes the session.
 */
import { join } from 'node:path'
import { createInterface } from 'node:readline/promises'
import { styleText } from 'node:util'
import type {
  CreateElicitationRequest,
  RequestPermissionRequest,
  SessionUpdate,
} from '@agentclientprotocol/sdk/unstable'
import { diffLines } from 'diff'
import { openConversations, type Conversation } from './conversations.ts'
import type { Log } from './log.ts'
import { leave } from './process-steps.ts'
import type { AgentScript } from './script.ts'
import { follow, type Client } from './steps.ts'
import { findSteps } from './words.ts'

/** Where hook events are posted, each as one JSON object. Without it there are none. */
const hookUrlVariable = 'SCRIPTED_AGENT_HOOK_URL'
/**
 * Posts are awaited within the turn, so this is also the longest that one silent receiver can hold
 * up a step.
 */
const hookTimeoutMs = 5000

interface TerminalOptions {
  folder: string
  script: AgentScript
  log: Log
  resume?: string | undefined
}

/** Talks to a person: draws a prompt, answers each line that is typed, and ends with "exit", Ctrl+C or Ctrl+D. */
export async function runTerminal({ folder, script, log, resume }: TerminalOptions): Promise<void> {
  const store = openConversations(join(folder, 'conversations'))
  const conversation = resume ? store.find(resume) : store.create(process.cwd())
  if (!conversation) {
    console.error(`There is no conversation ${resume} to resume.`)
    process.exit(1)
  }
  const screen = createInterface({ input: process.stdin, output: process.stdout, prompt: styleText('cyan', '› ') })
  // Taken before the first await: the iterator collects lines from here on, while a line typed
  // during the `SessionStart` post would otherwise be lost.
  const lines = screen[Symbol.asyncIterator]()
  const postHook = openHooks(conversation, script, log)
  let turn = new AbortController()
  let isWorking = false
  // The handlers read `turn` when the key is pressed, so they reach the controller of the current
  // line.
  screen.on('SIGINT', () => (isWorking ? turn.abort() : screen.close()))
  // Ctrl+D closes the input even in the middle of a turn; without the abort a hanging step would
  // keep the loop from ending.
  screen.on('close', () => turn.abort())

  const client: Client = {
    async notify(method, params) {
      if (method !== 'session/update') return
      const { update } = params as { update: SessionUpdate }
      process.stdout.write(draw(update))
      if (update.sessionUpdate === 'tool_call') await postHook('PreToolUse', { toolName: update.title })
      // A refused tool call ends as `failed` and so posts `PostToolUse` too; one with outcome
      // `none` never does.
      const hasEnded = 'status' in update && (update.status === 'completed' || update.status === 'failed')
      if (update.sessionUpdate === 'tool_call_update' && hasEnded) await postHook('PostToolUse')
    },
    async request(method, params) {
      await postHook('Notification', { notificationType: method })
      // The typed reply goes to the question and not to `lines`, so it doesn't become a prompt.
      // Ctrl+C aborts the signal, which rejects the question and ends the turn.
      const ask = (question: string) => screen.question(`\n${question} `, { signal: turn.signal })
      if (method === 'session/request_permission') {
        const { toolCall, options } = params as RequestPermissionRequest
        const choices = options.map(({ name }, index) => `${index + 1} ${name}`).join(', ')
        // Choices count from 1, so "2" picks `options[1]`. An empty reply gives index -1 and a
        // word gives NaN; both find nothing and count as cancelled.
        const chosen = options[Number(await ask(`${toolCall.title}? (${choices})`)) - 1]
        return { outcome: chosen ? { outcome: 'selected', optionId: chosen.optionId } : { outcome: 'cancelled' } }
      }
      if (method === 'elicitation/create') {
        // The reply is passed on as typed, under the name that `question` in `words.ts` requires.
        return { action: 'accept', content: { answer: await ask((params as CreateElicitationRequest).message) } }
      }
      throw new Error(`A terminal has no answer to ${method}.`)
    },
  }

  console.log(`${styleText('bold', 'Scripted agent')} in ${conversation.cwd}\nTranscript: ${conversation.file}\n`)
  await postHook('SessionStart', { source: resume ? 'resume' : 'startup' })
  screen.prompt()
  for await (const line of lines) {
    log('line', line)
    if (line.trim() === 'exit') break
    const content = { type: 'text', text: line }
    // `follow` keeps only the agent's side, so the person's line has to be kept here for the
    // transcript to be complete.
    conversation.keep({ sessionId: conversation.id, update: { sessionUpdate: 'user_message_chunk', content } })
    // An aborted controller stays aborted, so each line needs a new one, and it must be in place
    // before `isWorking` sends Ctrl+C to it.
    turn = new AbortController()
    isWorking = true
    await postHook('UserPromptSubmit', { prompt: line })
    // Errors end the turn, not the session. The signal decides the wording because a cancel can
    // surface as different errors, such as a `TurnFailure` from `run`.
    await follow(findSteps(line, script), { client, conversation, signal: turn.signal, log, answer: '' }).catch(
      (err: Error) => console.log(styleText('red', turn.signal.aborted ? '\nCancelled' : `\n${err.message}`)),
    )
    // Posted after failed and cancelled turns as well, so each `UserPromptSubmit` gets its `Stop`.
    await postHook('Stop')
    isWorking = false
    process.stdout.write('\n\n')
    screen.prompt()
  }
  await postHook('SessionEnd')
  screen.close()
  leave()
}

/**
 * Gives an empty string for whatever has no picture here, so the caller can write the result
 * unchecked.
 */
function draw(update: SessionUpdate): string {
  switch (update.sessionUpdate) {
    case 'agent_message_chunk':
      return update.content.type === 'text' ? update.content.text : ''
    case 'agent_thought_chunk':
      return update.content.type === 'text' ? styleText('dim', update.content.text) : ''
    case 'tool_call': {
      const diffs = (update.content ?? []).map((part) => (part.type === 'diff' ? drawDiff(part) : ''))
      return `\n${styleText('yellow', '●')} ${update.title}\n${diffs.join('')}`
    }
    case 'tool_call_update':
      return update.status ? styleText('dim', `  ${update.status.replace('_', ' ')}\n`) : ''
    case 'plan':
      // Each update draws the whole list again, and entries in progress look like pending ones.
      return `\n${update.entries.map(({ status, content }) => `  ${status === 'completed' ? '✔' : '·'} ${content}\n`).join('')}`
    default:
      return ''
  }
}

function drawDiff({ oldText, newText }: { oldText?: string | null; newText: string }): string {
  // A file that did not exist is compared with an empty text, so all its lines show as added.
  const changed = diffLines(oldText ?? '', newText).filter(({ added, removed }) => added || removed)
  return changed
    .flatMap(({ value, added }) =>
      value
        .trimEnd()
        .split('\n')
        .map((line) => [added, line] as const),
    )
    .map(([added, line]) => styleText(added ? 'green' : 'red', `  ${added ? '+' : '-'} ${line}\n`))
    .join('')
}

/** Posts one event after another; a receiver that is gone never stops the agent. */
function openHooks(conversation: Conversation, script: AgentScript, log: Log) {
  const url = process.env[hookUrlVariable]
  return async (event: string, members: Record<string, unknown> = {}) => {
    if (!url) return
    const body = {
      sessionId: conversation.id,
      providerId: 'scripted-agent',
      event,
      cwd: conversation.cwd,
      pid: process.pid,
      updatedAt: new Date().toISOString(),
      subagents: [],
      hookInput: { session_id: conversation.id, transcript_path: conversation.file, hook_event_name: event },
      ...members,
      ...script.hook,
    }
    // Only a failed or timed-out request is logged; `fetch` does not reject for an error status.
    try {
      await fetch(url, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(hookTimeoutMs),
      })
    } catch (err) {
      log('hook-failed', `${event}: ${(err as Error).message}`)
    }
  }
}
