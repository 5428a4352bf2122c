/*
 * Lets an agent drive the browser tabs of its own session: arguments become an operation, the port
 * has the browser perform it, and the result is shaped into an answer. Navigating, reading,
 * acting, waiting and sizing go through `run`, which checks the operation first; opening, listing
 * and closing call `request` directly. JavaScript takes two stages: browser_evaluate only files a
 * request for approval that is bound to a tab and its origin, and the executor checks that origin
 * again before it runs the expression. A failure reported by the browser is thrown as a ToolError
 * that keeps its code.
 */
import { z } from 'zod'
import {
  browserLimits,
  historyActions,
  mouseButtons,
  type BrowserOperation,
  type BrowserResult,
  type BrowserTab,
  type PageOperationResult,
} from '#common/browser/operations.ts'
import { normalizeTimeout, parsePageOperation, parsePageUrl, type Parsed } from '#common/browser/parse-operation.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { listAnswer } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolCall, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import { browserAnswer, tabRecord, valueText } from './browser-answers.ts'

export interface BrowserToolsPort {
  /** Has the browser perform an operation. With `tab` null, it is done in the session's current tab. */
  request(
    sessionId: string,
    tabId: string | null,
    operation: BrowserOperation,
    signal?: AbortSignal,
  ): Promise<PageOperationResult>
}

/**
 * These arguments are shared by several tools. When the tab is left out, `run` sends null, which
 * the port takes as the session's current tab.
 */
const tabId = z.string().optional().describe('A tab from browser_tab_list. Default: the current one.')
const ref = z.string().optional().describe('An element of the latest browser_snapshot, e.g. e12.')
const timeoutMs = z
  .int()
  .min(1)
  .optional()
  .describe(`Default ${browserLimits.defaultTimeoutMs}, at most ${browserLimits.maxTimeoutMs}.`)

const actionTypes = ['click', 'type', 'press', 'hover', 'select', 'scroll'] as const
/**
 * browser_act looks up its status word here by the action, so a new entry in actionTypes needs a
 * word here as well.
 */
const actedWords = {
  click: 'clicked',
  type: 'typed',
  press: 'pressed',
  hover: 'hovered',
  select: 'selected',
  scroll: 'scrolled',
}

/**
 * Unwraps the result of a parser, or throws its message and code as a ToolError, so that callers
 * can use the value inline.
 */
function accepted<Value>(parsed: Parsed<Value>): Value {
  if (!parsed.ok) throw new ToolError(parsed.error.message, parsed.error.code)
  return parsed.value
}

/**
 * The origin of a page, for which an approval is given. Pages without an origin, such as a blank one, are told apart by
 * their address.
 */
function originOf(url: string): string {
  // URL.parse answers null for text that is no address, where the constructor would throw. For
  // about:blank the origin is the string 'null', so the address itself is returned; otherwise all
  // such pages would count as one origin.
  const origin = URL.parse(url)?.origin
  return origin && origin !== 'null' ? origin : url
}

/** The tools by which an agent drives the tabs of its session in the browser pane. */
export function createBrowserTools(port: BrowserToolsPort, approvals: Pick<ApprovalQueue, 'request'>): ToolFamily {
  // The port reports failure as a value; here it becomes an exception, so the callers below deal
  // with results only. The parameters are derived from the port's method and follow it when it
  // changes.
  async function request(...asked: Parameters<BrowserToolsPort['request']>): Promise<BrowserResult> {
    const answer = await port.request(...asked)
    if (!answer.ok) throw new ToolError(answer.error.message, answer.error.code)
    return answer.result
  }

  /** Checks the operation as the driver will, so that a mistake costs no trip to the window. */
  const run = ({ callerSessionId, signal }: ToolCall, tab: string | undefined, operation: object) =>
    request(callerSessionId, tab ?? null, accepted(parsePageOperation(operation)), signal)

  async function listTabs(sessionId: string, signal?: AbortSignal): Promise<BrowserTab[]> {
    const result = await request(sessionId, null, { kind: 'list' }, signal)
    // Narrows the type as well: only a result of kind tabs has the list.
    if (result.kind !== 'tabs') throw new ToolError('The browser answered with something other than its tabs.')
    return result.tabs
  }

  // Finds a tab among those of the calling session. An id that is not among them is an error and
  // never falls back to another tab. Without an id, the current tab is taken, or the first one
  // when none is marked as current.
  async function chooseTab({ callerSessionId, signal }: ToolCall, id: string | undefined): Promise<BrowserTab> {
    const tabs = await listTabs(callerSessionId, signal)
    const tab = id ? tabs.find((each) => each.tabId === id) : (tabs.find(({ current }) => current) ?? tabs[0])
    if (tab) return tab
    throw new ToolError(
      id
        ? 'This session has no tab with that id. Call browser_tab_list for the tabs it has.'
        : 'This session has no browser tab. Call browser_open to make one.',
      'no-tab',
    )
  }

  const open = defineTool({
    name: 'browser_open',
    description:
      "Opens a page in your session's browser pane in Orvane, for example to try a web app that you run. Then read it with browser_snapshot.",
    inputSchema: {
      url: z.string().max(browserLimits.urlMaxChars).optional().describe('An http or https address.'),
      newTab: z.boolean().default(false).describe('true keeps the current tab as it is.'),
      show: z.boolean().default(false).describe('true also opens the pane for the user.'),
    },
    async handler({ url, newTab, show }, { callerSessionId, signal }) {
      // This operation does not go through `run`, so the address is checked here. Without one, the
      // browser is sent null.
      const operation = { kind: 'open', url: url ? accepted(parsePageUrl(url)) : null, newTab, show } as const
      return browserAnswer(await request(callerSessionId, null, operation, signal), 'opened')
    },
  })

  const list = defineTool({
    name: 'browser_tab_list',
    description: "Lists your session's browser tabs.",
    readOnly: true,
    inputSchema: {},
    async handler(_args, { callerSessionId, signal }) {
      const tabs = await listTabs(callerSessionId, signal)
      return listAnswer({ total: tabs.length }, tabs.map(tabRecord))
    },
  })

  const close = defineTool({
    name: 'browser_tab_close',
    description: 'Closes a browser tab.',
    inputSchema: { tabId },
    // A given id is looked up first, so one that the session doesn't have fails with no-tab before
    // anything is asked to close.
    async handler(args, call) {
      // Without an id, the window looks which of its tabs is the agent's own.
      const id = args.tabId ? (await chooseTab(call, args.tabId)).tabId : null
      return browserAnswer(await request(call.callerSessionId, id, { kind: 'close' }, call.signal), 'closed')
    },
  })

  const navigate = defineTool({
    name: 'browser_navigate',
    description: 'Takes a tab to an address, or back, forward, or reloads it.',
    inputSchema: {
      tabId,
      url: z.string().optional().describe('An http or https address.'),
      action: z.enum(historyActions).optional().describe('In place of url.'),
    },
    // Both url and action are optional in the schema and are handed on as they came, so how they
    // may be combined is left to parsePageOperation.
    handler: async ({ tabId: tab, url, action }, call) =>
      browserAnswer(await run(call, tab, { kind: 'navigate', url, action }), 'navigated'),
  })

  const snapshot = defineTool({
    name: 'browser_snapshot',
    description:
      "Reads a tab as an accessibility tree, with its console's new errors. Its refs are for browser_act, and hold until the next snapshot or page.",
    readOnly: true,
    inputSchema: { tabId, screenshot: z.boolean().optional().describe('true adds a picture, to judge how it looks.') },
    handler: async ({ tabId: tab, screenshot }, call) =>
      browserAnswer(await run(call, tab, { kind: 'snapshot', screenshot }), 'read'),
  })

  const act = defineTool({
    name: 'browser_act',
    description:
      'Clicks, types, presses a key, hovers, selects or scrolls in a tab. Click, hover and select need ref; the others act on the focus or the page without it.',
    inputSchema: {
      tabId,
      action: z.enum(actionTypes).describe('What to do.'),
      ref,
      clickCount: z.number().optional().describe('For click: 2 is a double click.'),
      button: z.enum(mouseButtons).optional().describe('For click. Default left.'),
      text: z.string().optional().describe('For type: the text.'),
      clear: z.boolean().optional().describe('For type: true replaces what is there.'),
      submit: z.boolean().optional().describe('For type: true presses Enter afterwards.'),
      key: z.string().optional().describe('For press: e.g. Enter, Escape or Control+A.'),
      values: z.array(z.string()).optional().describe('For select: the option values or labels.'),
      deltaX: z.number().optional().describe('For scroll: pixels to the right.'),
      deltaY: z.number().optional().describe('For scroll: pixels down.'),
      timeoutMs,
    },
    // The tool's `action` becomes the `type` inside the operation's action, while the timeout goes
    // beside the action, not into it. The three checks below exist to tell the agent which
    // argument to add.
    async handler({ tabId: tab, action: type, timeoutMs: timeout, ...fields }, call) {
      // Only a missing text is refused. An empty one passes, so that `clear` with an empty text
      // can empty a field.
      if (type === 'type' && fields.text === undefined) {
        throw badArgument(
          'browser_act type needs text. Pass text (with clear:true to replace what is there) and call again.',
        )
      }
      // An empty list is refused like a missing one.
      if (type === 'select' && !fields.values?.length) {
        throw badArgument(
          'browser_act select needs values, the option values or labels to pick. Pass values and call again.',
        )
      }
      // Zero counts as missing, since it would scroll nowhere: deltaX 0 with deltaY 0 is refused,
      // while deltaY -200 alone passes.
      if (type === 'scroll' && !fields.deltaX && !fields.deltaY) {
        throw badArgument(
          'browser_act scroll needs deltaY or deltaX, in pixels (positive scrolls down or right). Pass one and call again.',
        )
      }
      // `type` is set after the spread, and an empty ref is sent as none at all.
      const action = { ...fields, type, ref: fields.ref || undefined }
      return browserAnswer(await run(call, tab, { kind: 'act', action, timeoutMs: timeout }), actedWords[type])
    },
  })

  const wait = defineTool({
    name: 'browser_wait',
    description: 'Waits until all that you pass holds in a tab.',
    readOnly: true,
    inputSchema: {
      tabId,
      text: z.string().optional().describe('This text is visible.'),
      ref: ref.describe('This element of the latest browser_snapshot is visible.'),
      selector: z.string().optional().describe('An element that matches this CSS selector is visible.'),
      url: z.string().optional().describe('The address contains this.'),
      timeoutMs,
    },
    // Whatever is left after the tab and the timeout forms the condition, so an argument added to
    // the schema becomes part of it without a change here.
    handler: async ({ tabId: tab, timeoutMs: timeout, ...condition }, call) =>
      browserAnswer(await run(call, tab, { kind: 'wait-for', condition, timeoutMs: timeout }), 'met'),
  })

  const viewport = defineTool({
    name: 'browser_viewport',
    description: "Reads the size of a tab's viewport, or with width and height emulates another.",
    inputSchema: {
      tabId,
      width: z.number().optional().describe('In pixels.'),
      height: z.number().optional().describe('In pixels.'),
      deviceScaleFactor: z.number().optional().describe("Default: the screen's own."),
      mobile: z.boolean().optional().describe('true emulates a phone, with touch.'),
      reset: z.boolean().optional().describe('true ends the emulation.'),
    },
    async handler({ tabId: tab, reset, ...size }, call) {
      // `size` holds what was passed besides the tab and reset, so a single key such as `mobile`
      // is enough to make this a change of the viewport.
      const isSet = Object.keys(size).length > 0
      if (isSet && reset) throw badArgument('Pass reset, or width and height, not both.')
      // `reset: false` without a size is a plain read.
      const type = isSet ? 'set' : reset ? 'reset' : 'read'
      // The defaults come first, so that given values win. Width 390 and height 844 give a set
      // with deviceScaleFactor 0, mobile false and those two sizes. Reading and resetting send the
      // bare defaults along.
      const change = { type, viewport: { deviceScaleFactor: 0, mobile: false, ...size } }
      return browserAnswer(await run(call, tab, { kind: 'viewport', change }), type)
    },
  })

  const evaluate = defineTool({
    name: 'browser_evaluate',
    description:
      'Asks the user to run a JavaScript expression in a tab; its JSON value reaches your inbox. Prefer browser_snapshot, which needs no approval.',
    inputSchema: { tabId, expression: z.string().describe('One expression; a promise is awaited.'), timeoutMs },
    // Runs nothing in the page itself: it answers with the state of the approval request, and the
    // expression is run later by the executor below.
    async handler({ tabId: id, expression, timeoutMs: timeout }, call) {
      // Only the check matters here and its value is dropped: an expression that can't be accepted
      // fails at once, before the user is asked about it.
      accepted(parsePageOperation({ kind: 'evaluate', expression }))
      // The tab is settled now and stored by id, so the approval stays with it even if another tab
      // becomes the current one while the user decides.
      const tab = await chooseTab(call, id)
      const origin = originOf(tab.url)
      // The timeout is normalized at this point because the executor's schema demands a number.
      // The origin goes into the preconditions for the later comparison, and into the arguments,
      // which the executor passes on to the browser.
      return approvalToolResult(
        approvals.request({
          requesterSessionId: call.callerSessionId,
          kind: 'browser-evaluate',
          args: { tabId: tab.tabId, expression, timeoutMs: normalizeTimeout(timeout), origin },
          preconditions: { browserTab: { tabId: tab.tabId, origin } },
          facts: { kind: 'browser-evaluate', name: origin, text: expression },
        }),
      )
    },
  })

  // The kind and both schemas must match what browser_evaluate files above, since the stored
  // request is read back through them. A field that is added there has to be added here too.
  const executor = defineExecutor({
    kind: 'browser-evaluate',
    args: z.object({ tabId: z.string(), expression: z.string(), timeoutMs: z.number(), origin: z.string() }),
    preconditions: z.object({ browserTab: z.object({ tabId: z.string(), origin: z.string() }) }),
    // Answers null when the expression may run, or else the reason why it did not. The tabs are
    // listed afresh, because the tab may have closed or moved while the request waited.
    async recheck(args, { browserTab: { origin: asked } }, requesterSessionId) {
      const tab = (await listTabs(requesterSessionId)).find((each) => each.tabId === args.tabId)
      if (!tab) return 'The browser tab this was asked for has closed, so nothing ran.'
      const now = originOf(tab.url)
      // Origins are compared rather than whole addresses, so moving to another page of the same
      // origin keeps the approval valid.
      return now === asked ? null : `The tab moved from ${asked} to ${now} since the user was asked, so nothing ran.`
    },
    // `evaluation` holds the expression, the timeout and the approved origin, so the browser is
    // told which origin the approval was for. The operation names the stored tab, not the current
    // one.
    async execute({ tabId: tab, ...evaluation }, requesterSessionId) {
      const result = await request(requesterSessionId, tab, { kind: 'evaluate', ...evaluation })
      // The answer is plain text from valueText, where a value of null still shows as a line of
      // its own.
      if (result.kind === 'value') return valueText(result, 'evaluated')
      throw new ToolError('The browser answered the evaluate with something other than a value.')
    },
  })

  // The executor has to be handed over together with the tools: without it, an approved evaluate
  // would have nothing here to carry it out.
  return { tools: [open, list, close, navigate, snapshot, act, wait, viewport, evaluate], executors: [executor] }
}
