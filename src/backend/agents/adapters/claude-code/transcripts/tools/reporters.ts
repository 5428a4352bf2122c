/*
 * Decides how each tool's calls and results look to the user. A map from tool name to reporter
 * supplies the title, kind, locations and content of a call, and optionally a view of its result,
 * its error or its hook response. A reporter that returns undefined for a result leaves the caller
 * to fall back on genericResult, while an empty object means that there is nothing to show. The
 * helpers at the top turn raw content blocks into content items and fence text.
 */
import type { ToolCallContent, ToolCallLocation, ToolKind } from '@agentclientprotocol/sdk/unstable'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, listOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { shownPath } from '#backend/agents/adapters/shared/shown-path.ts'
import { stringOf } from '../records.ts'
import { commandResultOf, type CommandResult } from './command-results.ts'
import { plainDiffOfResponse, textItem, type FileChange } from './file-changes.ts'
import { withoutErrorMarkup } from './tool-errors.ts'

/**
 * What is known from the input alone, before the tool has answered. `display` holds plain content
 * such as a prompt or command, `change` holds diffs; the translator sends them joined, display
 * first.
 */
export interface ToolFacts {
  title: string
  kind: ToolKind
  locations?: ToolCallLocation[]
  display?: ToolCallContent[]
  change?: ToolCallContent[]
  /** The tool runs a shell command. */
  command?: true
}

/**
 * With `command` set, the translator builds the content itself, as a terminal or as fenced text.
 */
export interface ResultFacts {
  command?: CommandResult
  content?: ToolCallContent[]
  title?: string
  /** Present without a value where no raw output may be sent. */
  rawOutput?: undefined
}

export interface ResultContext {
  input: JsonRecord
  /** The block that holds the result. */
  result: JsonRecord
  structured: JsonRecord
  /**
   * Whether the receiver can show terminal output; bashReporter reads it for errors.
   */
  terminalOutput: boolean
}

/** How one tool's calls are shown. A result that it says nothing about is shown as it came. */
interface Reporter {
  toolUse(input: JsonRecord, cwd: string | undefined): ToolFacts
  toolResult?(context: ResultContext): ResultFacts | undefined
  /**
   * Asked instead of toolResult when the result is marked as an error.
   */
  errorResult?(context: ResultContext): ResultFacts | undefined
  /**
   * Reads the tool's own response, which comes apart from the result block.
   */
  hookResult?(response: unknown): FileChange
}

const displayOf = (text: unknown) => (textOf(text) ? [textItem(text as string)] : [])
const scalarOf = (value: unknown) => textOf(value) ?? finiteNumberOf(value)

/** The text in a code fence that is longer than any fence inside it. */
export function fenced(text: string, language = ''): string {
  // Starting from 2 gives a fence of at least three backticks. A text whose longest run is four
  // gets a fence of five, so no run inside can close it early.
  const longest = (text.match(/`{3,}/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text.replace(/\n$/, '')}\n${fence}`
}

/**
 * `show` is applied to text only; images and unknown blocks pass by it.
 */
export function contentItems(content: unknown, show: (text: string) => string = (text) => text): ToolCallContent[] {
  const blocks = isText(content) || isRecord(content) ? [content] : listOf(content)
  return blocks.flatMap((block): ToolCallContent[] => {
    // A bare string is no record, so it is wrapped to take the same path as a text block.
    const { text, source } = recordOf(block) ?? { text: block }
    if (isText(text)) return text === '' ? [] : [textItem(show(text))]
    const { data, media_type: mimeType } = recordOf(source) ?? {}
    // A block that is neither text nor inline data is shown as its JSON, so that nothing vanishes
    // silently.
    if (!isText(data) || !isText(mimeType)) return [textItem(JSON.stringify(block))]
    if (!mimeType.startsWith('image/')) return [textItem(`[${mimeType}]`)]
    return [{ type: 'content', content: { type: 'image', data, mimeType } }]
  })
}

export const genericResult = ({ content, is_error }: JsonRecord): ResultFacts => ({
  content: contentItems(content, is_error ? (text) => fenced(withoutErrorMarkup(text)) : undefined),
})

const agentReporter: Reporter = {
  toolUse({ description, effort, subagent_type, prompt }) {
    // A fork gets no effort suffix, even when the input names one.
    const suffix = scalarOf(effort) && subagent_type !== 'fork' ? ` (${scalarOf(effort)} effort)` : ''
    return { title: `${textOf(description) ?? 'Task'}${suffix}`, kind: 'think', display: displayOf(prompt) }
  },
  toolResult({ structured }) {
    // Any other status yields no content, and the undefined below then lets the generic view of
    // the result block take over.
    const content = structured.status === 'completed' ? contentItems(structured.content) : []
    return content.length > 0 ? { content } : undefined
  },
}

function commandResult({ result, structured }: ResultContext): ResultFacts | undefined {
  const command = commandResultOf(result, structured)
  return command && { command }
}

const bashReporter: Reporter = {
  toolUse: ({ command }) => ({
    title: textOf(command) ?? 'Terminal',
    kind: 'execute',
    command: true,
    display: displayOf(command),
  }),
  toolResult: commandResult,
  // Without a terminal the generic view is used, which strips the error markup and fences the
  // text.
  errorResult: (context) => (context.terminalOutput ? commandResult(context) : undefined),
}

const writeReporter: Reporter = {
  toolUse({ file_path, content }, cwd) {
    const path = textOf(file_path)
    if (!path) return { title: 'Preparing file…', kind: 'edit', locations: [], display: displayOf(content) }
    // The previous content isn't known from the input, so the file appears as new; hookResult may
    // later bring the diff from the tool's response.
    const change: ToolCallContent[] = [{ type: 'diff', path, oldText: null, newText: stringOf(content) ?? '' }]
    return { title: `Write ${shownPath(path, cwd)}`, kind: 'edit', locations: [{ path }], change }
  },
  // An empty object rather than undefined: it stops the fallback to genericResult, so the result
  // text isn't sent as content in place of the diff.
  toolResult: () => ({}),
  hookResult: plainDiffOfResponse,
}

/**
 * The spread shares the result and hook handling of writeReporter; only the view of the call
 * differs.
 */
const editReporter: Reporter = {
  ...writeReporter,
  toolUse({ file_path, old_string, new_string }, cwd) {
    const path = textOf(file_path)
    if (!path) return { title: 'Edit', kind: 'edit', locations: [] }
    const [oldText, newText] = [textOf(old_string) ?? null, textOf(new_string) ?? '']
    // With both texts empty there is nothing to compare, so no diff is made.
    const change: ToolCallContent[] = oldText || newText ? [{ type: 'diff', path, oldText, newText }] : []
    return { title: `Edit ${shownPath(path, cwd)}`, kind: 'edit', locations: [{ path }], change }
  },
}

const readReporter: Reporter = {
  toolUse(input, cwd) {
    const path = textOf(input.file_path)
    const offset = finiteNumberOf(input.offset)
    const limit = finiteNumberOf(input.limit) ?? 0
    const first = offset || 1
    const range = limit > 0 ? ` (${first} - ${first + limit - 1})` : offset ? ` (from line ${offset})` : ''
    // A negative offset would give a line below 1, hence the lower bound.
    const locations = path ? [{ path, line: Math.max(first, 1) }] : []
    return { title: `Read ${path ? shownPath(path, cwd) : 'File'}${range}`, kind: 'read', locations }
  },
  toolResult({ input, result, structured }) {
    const { content, startLine, truncatedByTokenCap, numLines, totalLines } = recordOf(structured.file) ?? {}
    const text = textOf(content)
    if (structured.type !== 'text' || !text) return { content: contentItems(result.content, fenced) }
    // Line numbers follow the start that the tool reported, then the requested offset, then 1.
    const first = finiteNumberOf(startLine) ?? finiteNumberOf(input.offset) ?? 1
    // The final line break goes first, or the split would add an empty numbered line at the end.
    const lines = text
      .replace(/\n$/, '')
      .split('\n')
      .map((line, index) => `${first + index}\t${line}`)
    if (truncatedByTokenCap) {
      const isCounted = typeof numLines === 'number' && typeof totalLines === 'number'
      lines.push(isCounted ? `[File truncated: showing ${numLines} of ${totalLines} lines]` : '[File truncated]')
    }
    return { content: [textItem(fenced(lines.join('\n')))] }
  },
}

const grepReporter: Reporter = {
  toolUse(input) {
    // Gives false for a missing value, which the filter below removes. The comparison with
    // undefined keeps a value of 0, so `-A 0` still shows.
    const valued = (name: string, before: string, after = '') =>
      scalarOf(input[name]) !== undefined && `${before}${scalarOf(input[name])}${after}`
    const words = [
      'grep',
      ...['-i', '-n'].filter((flag) => input[flag]),
      ...['-A', '-B', '-C'].map((flag) => valued(flag, `${flag} `)),
      input.output_mode === 'files_with_matches' && '-l',
      input.output_mode === 'count' && '-c',
      valued('head_limit', '| head -'),
      valued('glob', '--include="', '"'),
      valued('type', '--type='),
      Boolean(input.multiline) && '-P',
      valued('pattern', '"', '"'),
      valued('path', ''),
    ]
    return { title: words.filter(Boolean).join(' '), kind: 'search' }
  },
}

const webSearchReporter: Reporter = {
  toolUse: ({ query }) => ({ title: textOf(query) ? `Search "${textOf(query)}"` : 'Web search', kind: 'fetch' }),
  toolResult({ structured }) {
    const linksOf = (group: unknown) =>
      recordsOf(recordOf(group)?.content).flatMap(({ title, url }) =>
        isText(title) && isText(url) ? `${title} (${url})` : [],
      )
    // An entry is either a text, kept as one line, or a group of links, which gives a line for
    // each link that has both title and address.
    const lines = listOf(structured.results).flatMap((entry) => textOf(entry) ?? linksOf(entry))
    return lines.length > 0 ? { content: [textItem(lines.join('\n'))] } : undefined
  },
}

/** A reporter for tools whose calls are shown by a title alone. */
const titled = (kind: ToolKind, title: string, detail?: (input: JsonRecord) => unknown, joint = ': '): Reporter => ({
  toolUse: (input) => ({ title: [title, textOf(detail?.(input))].filter(Boolean).join(joint), kind }),
})

/**
 * A Map rather than a plain object, so that a tool named "constructor" finds no inherited member
 * and gets the default reporter.
 */
const reporters = new Map<string, Reporter>(
  Object.entries({
    Agent: agentReporter,
    Task: agentReporter,
    Bash: bashReporter,
    PowerShell: bashReporter,
    Write: writeReporter,
    Edit: editReporter,
    Read: readReporter,
    Grep: grepReporter,
    Glob: titled('search', 'Find', ({ pattern }) => pattern, ' '),
    WebSearch: webSearchReporter,
    WebFetch: titled('fetch', 'Fetch', ({ url }) => url, ' '),
    ExitPlanMode: {
      toolUse: ({ plan }) => ({ title: 'Approve Plan', kind: 'switch_mode', display: displayOf(plan) }),
      // The key must be present although its value is undefined: the translator tests for it with
      // `in` before adding raw output.
      toolResult: () => ({ title: 'Exited Plan Mode', rawOutput: undefined }),
    },
    TodoWrite: titled('think', 'Update TODOs', ({ todos }) =>
      recordsOf(todos)
        .flatMap(({ content }) => stringOf(content) ?? [])
        .join(', '),
    ),
    TaskCreate: titled('think', 'Create task', ({ subject }) => subject),
    TaskUpdate: titled('think', 'Update task', ({ subject }) => subject),
    TaskList: titled('think', 'List tasks'),
    TaskGet: titled('think', 'Get task'),
  } satisfies Record<string, Reporter>),
)

/**
 * An unknown tool is titled by its own name, and a nameless one "Tool".
 */
export const reporterOf = (toolName: string): Reporter => reporters.get(toolName) ?? titled('other', toolName || 'Tool')
