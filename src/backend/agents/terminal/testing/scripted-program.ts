/**
 * Plays Claude Code in a terminal: it takes the same arguments, runs the hooks of `--settings` and keeps a transcript.
 * What happens to it is appended to `program.jsonl` in its home. Words in a prompt steer its turn:
 * `ASK` a permission, `UNTIL:name` works until that file is in its home, `TIP` leaves a dialog that no hook tells of,
 * `MODE:name` is the mode that it runs in, `FAIL` and `CRASH` end badly, from `BUSY` on every turn fails for a passing
 * cause, `TOOLS` calls the workspace tools.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'

const args = process.argv.slice(2)
const valueOf = (option: string) => (args.includes(option) ? args[args.indexOf(option) + 1] : undefined)
const home = process.env.HOME!
if (!process.stdin.isTTY) {
  if (args.includes('--input-format')) await answerQuestions()
  const answers: Record<string, string> = { '--version': '2.1.358', auth: '{"loggedIn":true}' }
  console.log(answers[args[0]!] ?? '[]')
  process.exit()
}

/** Answers a chat client: says what the program can do, and nothing else. */
async function answerQuestions(): Promise<never> {
  const abilities = {
    commands: [],
    agents: [],
    models: [{ value: 'default', displayName: 'Default', description: '' }],
  }
  for await (const line of createInterface({ input: process.stdin })) {
    const { type, request_id: id, request } = JSON.parse(line) as ControlRequest
    if (type !== 'control_request') continue
    const response = request.subtype === 'initialize' ? { ...abilities, output_style: 'default', account: {} } : {}
    console.log(
      JSON.stringify({ type: 'control_response', response: { subtype: 'success', request_id: id, response } }),
    )
  }
  process.exit()
}

type ControlRequest = { type: string; request_id: string; request: { subtype: string } }
type Hooks = Record<string, { hooks: { command: string; asyncRewake?: true }[] }[]>
const { hooks = {}, statusLine } = JSON.parse(valueOf('--settings') ?? '{}') as {
  hooks?: Hooks
  statusLine?: { command: string }
}
let conversationId = valueOf('--session-id') ?? valueOf('--resume') ?? randomUUID()
let line = ''
let isPasting = false
let dialog: ((key: string) => void) | undefined
let runningHook: ChildProcess | undefined
let isOverloaded = false
let turns = Promise.resolve()
let turnsEnded = 0

const note = (kind: string, value: unknown) =>
  appendFileSync(join(home, 'program.jsonl'), `${JSON.stringify({ pid: process.pid, kind, value })}\n`)

async function hook(event: string, input: object = {}): Promise<string> {
  const command = hooks[event]?.flatMap((group) => group.hooks).find(({ asyncRewake }) => !asyncRewake)?.command
  if (!command) return ''
  const child = (runningHook = spawn('sh', ['-c', `exec ${command}`], { stdio: ['pipe', 'pipe', 'ignore'] }))
  child.stdin.end(JSON.stringify({ session_id: conversationId, cwd: process.cwd(), hook_event_name: event, ...input }))
  return text(child.stdout)
}

/** Prints the status line. Each turn has cost half a dollar. */
function showStatusLine() {
  turnsEnded += 1
  if (statusLine) drawStatusLine(statusLine.command, turnsEnded)
}

let statusLineDrawing: ChildProcess | undefined

function drawStatusLine(command: string, turn: number) {
  const drawnAt = Date.now()
  // Like a real program's: a slow one never comes after its successor.
  statusLineDrawing?.kill()
  const child = spawn('sh', ['-c', `exec ${command}`], { stdio: ['pipe', 'ignore', 'ignore'] })
  statusLineDrawing = child
  const status = { session_id: conversationId, cwd: process.cwd(), cost: { total_cost_usd: turn / 2 } }
  child.stdin.end(JSON.stringify(status))
  // Whoever takes the line gives up after a second. A real program draws it many times, and so is heard all the same.
  child.on('close', () => turn === turnsEnded && Date.now() - drawnAt > 900 && drawStatusLine(command, turn))
}

function showDialog(question: string): Promise<string> {
  process.stdout.write(`${question}\r\n`)
  return new Promise((resolve) => (dialog = resolve))
}

function closeDialog() {
  dialog = undefined
  process.stdout.write('\x1b[2J\x1b[H> ')
}

async function ask() {
  const call = { tool_name: 'Bash', tool_input: { command: 'make' } }
  const toolUse = { ...call, tool_use_id: randomUUID() }
  const suggestion = { type: 'addRules', behavior: 'allow', destination: 'session', rules: [{ toolName: 'Bash' }] }
  await hook('PreToolUse', toolUse)
  const key = showDialog('Run make?')
  const held = hook('PermissionRequest', { ...call, permission_suggestions: [suggestion] })
  note('permission', await Promise.race([key, held.then((answer) => (answer.includes('behavior') ? answer : key))]))
  runningHook?.kill()
  closeDialog()
  await hook('PostToolUse', toolUse)
}

async function callTools() {
  const { mcpServers } = JSON.parse(readFileSync(valueOf('--mcp-config')!, 'utf8')) as {
    mcpServers: Record<string, { url: string; headers: Record<string, string> }>
  }
  const { url, headers } = mcpServers.orvane!
  const params = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'scripted', version: '1' } }
  const answer = await fetch(url, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params }),
  })
  note('tools', answer.status)
}

function addToTranscript(record: object) {
  const folder = join(home, '.claude/projects', process.cwd().replace(/[^a-z\d]/gi, '-'))
  mkdirSync(folder, { recursive: true })
  const line = JSON.stringify({ ...record, sessionId: conversationId })
  appendFileSync(join(folder, `${conversationId}.jsonl`), `${line}\n`)
}

/** Adds to the transcript what user or agent said. */
const keep = (role: 'user' | 'assistant', words: string) =>
  addToTranscript({
    type: role,
    uuid: randomUUID(),
    timestamp: new Date().toISOString(),
    message: { role, content: role === 'user' ? words : [{ type: 'text', text: words }] },
  })

async function runTurn(prompt: string) {
  if (prompt === '/clear') {
    await hook('SessionEnd', { reason: 'clear' })
    conversationId = randomUUID()
    await hook('SessionStart', { source: 'clear' })
    return
  }
  note('prompt', prompt)
  keep('user', prompt)
  await hook('UserPromptSubmit', { prompt, permission_mode: /MODE:(\w+)/.exec(prompt)?.[1] })
  if (prompt.includes('CRASH')) {
    console.log('Out of luck')
    process.exit(3)
  }
  if (prompt.includes('ASK')) await ask()
  if (prompt.includes('TOOLS')) await callTools()
  const awaited = /UNTIL:(\w+)/.exec(prompt)?.[1]
  if (awaited) while (!existsSync(join(home, awaited))) await sleep(20)
  if (prompt.includes('TIP')) {
    void showDialog('A tip. Enter to confirm').then((key) => {
      closeDialog()
      note('tip', key)
    })
  }
  isOverloaded ||= prompt.includes('BUSY')
  if (!isOverloaded && !prompt.includes('FAIL')) keep('assistant', 'Done')
  if (isOverloaded) await hook('StopFailure', { error: 'overloaded' })
  else if (prompt.includes('FAIL')) await hook('StopFailure', { error: 'invalid_request', error_details: 'Too long' })
  else await hook('Stop')
  const permissionMode = /KEY:(\w+)/.exec(prompt)?.[1]
  if (permissionMode) addToTranscript({ type: 'permission-mode', permissionMode })
  showStatusLine()
  note('done', prompt)
}

function takeKey(key: string) {
  if (key === '\x1b[200~' || key === '\x1b[201~') isPasting = key === '\x1b[200~'
  else if (dialog) dialog(key)
  else if (key === '\x15' && !isPasting) line = ''
  else if (key !== '\r' || isPasting) line += key
  else {
    const prompt = line
    line = ''
    turns = turns.then(() => runTurn(prompt))
  }
}

note('start', args)
process.stdin.setRawMode(true).setEncoding('utf8')
// oxlint-disable-next-line no-control-regex -- keys are control characters
process.stdin.on('data', (data: string) => data.match(/\x1b\[20[01]~|./gs)!.forEach((key) => takeKey(key)))
process.stdout.write('\x1b[?2004hScripted program\r\n> ')
if (existsSync(join(home, 'asks-first'))) {
  const key = showDialog('Do you trust this folder? Enter to confirm')
  note('asked', '')
  note('trust', await key)
  closeDialog()
}
await hook('SessionStart', { source: valueOf('--resume') ? 'resume' : 'startup' })
