/*
 * Drives the controls of a session's agent in a real browser, against a backend made of stubs.
 * Most cases go through drawSession, which lays a partial record over shared fixtures and lets a
 * test replace single backend calls with mocks. A test then clicks as a person would, and checks
 * both what is on the page and which arguments reached the mock. The last case draws the MCP hook
 * in a small component of its own. The fixtures are shared by all the tests, so changing a name, a
 * value or the order of entries affects several of them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import type { McpListing } from '#common/agents/mcp-servers.ts'
import type { UsageResult } from '#common/agents/usage.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import '#ui/shell/theme/base.css'
import { McpRestartRow } from '#ui/agents/settings/settings-parts.tsx'
import { SessionPaneContext, type SessionPane } from '#ui/session/view/session-pane.ts'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { noSurroundings, renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { useSessionMcpServers } from './use-session-mcp-servers.tsx'

/**
 * Builds a select option whose values double as their visible names. The current value is the
 * first one unless another is given, so 'Thinking' starts at Low and 'Fast mode' at off.
 */
const select = (id: string, category: string, name: string, values: string[], currentValue = values[0]!) =>
  ({
    id,
    name,
    category,
    type: 'select',
    currentValue,
    options: values.map((value) => ({ value, name: value })),
  }) as SessionConfigOption

/**
 * The order counts: one test keeps only the entries from index 2 on, which are 'web' and 'fast'.
 */
const configOptions: SessionConfigOption[] = [
  select('effort', 'thought_level', 'Thinking', ['Low', 'High']),
  select('model', 'model', 'Model', ['Swift', 'Deep']),
  { id: 'web', name: 'Search the web', type: 'boolean', currentValue: false },
  select('fast', 'other', 'Fast mode', ['off', 'on']),
]
const availableModes = [
  { id: 'ask', name: 'Ask first' },
  { id: 'plan', name: 'Plan only', description: 'Changes nothing' },
]
/**
 * The state of a session whose agent is running. The record given to drawSession is spread after
 * it, so a test overrides just the fields it is about.
 */
const live = { configOptions, availableModes, currentModeId: 'ask', taskId: 'task' }

/**
 * Agent One can run as a chat or in a terminal and takes several accounts. Agent Two declares
 * neither, which makes it the plain agent to switch to.
 */
const agents = [
  {
    id: 'custom:one',
    name: 'Agent One',
    enabled: true,
    installed: true,
    supportsMultiAccount: true,
    terminal: {
      strategies: ['acp', 'terminal'],
      defaultStrategy: 'acp',
      pickers: { model: true, mode: true, config: true },
    },
  },
  { id: 'custom:two', name: 'Agent Two', enabled: true, installed: true },
] as AgentListEntry[]

const account = (id: string, more: Partial<ListedAgentAccount> = {}): ListedAgentAccount => ({
  id,
  baseAdapterId: 'custom:one',
  isCli: id === 'cli',
  label: id,
  login: `${id}@example.com`,
  historyMode: 'shared',
  ...more,
})
/**
 * Both servers are on, which is where the text '2 of 2 on' comes from, and switching one sends
 * false.
 */
const mcp = {
  servers: [
    { name: 'docs', scope: 'user', enabled: true, toggleable: true, toggleLevel: 'global', transport: 'stdio' },
    { name: 'issues', scope: 'user', enabled: true, toggleable: true, toggleLevel: 'global', transport: 'http' },
  ],
  addScopes: [],
  addTransports: [],
  appliesLive: true,
  sessionSwitches: true,
  toolSwitches: true,
} as McpListing

/**
 * The given agent calls are spread after the default stubs and win over them. The pane is provided
 * as context, so a test can hand in callbacks such as openContinuationDraft and watch them.
 */
const drawSession = (session: Partial<SessionRecord>, agent: object = {}, pane: SessionPane = {}) =>
  renderView({
    session: sessionOf({ ...live, ...session }),
    log: [
      { type: 'user_prompt', text: 'Add the totals', promptId: 'p' },
      { type: 'turn_complete', stopReason: 'end_turn' },
    ],
    agent: {
      listAdapters: async () => agents,
      listClaudeAccounts: async () => [
        account('cli', { login: 'work@example.com' }),
        account('home'),
        { id: 'other', baseAdapterId: 'custom:two', isCli: true, label: '', login: null },
      ],
      // No snapshot means that no usage limit is known by default.
      getUsageSnapshot: async (adapterId) => ({ adapterId, snapshot: null, error: null }) as UsageResult,
      getAdapterAuthStatus: async () => ({ authenticated: true }) as never,
      getAdapterCapabilities: async () => null,
      refreshAdapterCapabilities: async () => null,
      listMcpServers: async () => mcp,
      ...agent,
    },
    app: { setSetting: async () => {} },
    // Drawn from the record that is passed in, so a change of the record made by a test reaches
    // the view.
    draw: (record) => (
      <SessionPaneContext value={pane}>
        <SessionViewHost {...noSurroundings} session={record} active />
      </SessionPaneContext>
    ),
  })

/**
 * Locators look the element up anew at each use, so these can be shared by the tests and created
 * before anything is drawn.
 */
const settings = page.getByRole('button', { name: 'Agent settings' })
const panel = page.getByRole('dialog', { name: 'Agent settings' })
const screenshot = (name: string) => page.screenshot({ path: `../../../../../.cache/screenshots/agent-${name}.png` })

// Some tests narrow the viewport, and the next one must not inherit that.
beforeEach(() => page.viewport(820, 640))

test.each(['light', 'dark'])('the panel says how the agent runs, in %s', async (mode) => {
  document.documentElement.className = mode
  await drawSession({}, {}, { openContinuationDraft() {} })
  await expect.element(settings).toHaveTextContent('Swift')
  await screenshot(`composer-${mode}`)
  await userEvent.click(settings)
  await expect.element(panel.getByRole('button', { name: 'MCP servers: 2 of 2 on' })).toBeVisible()
  await screenshot(`panel-${mode}`)
  await userEvent.click(panel.getByRole('button', { name: 'Agent: work@example.com' }))
  // Nobody has named its account, or signed it in.
  await expect.element(page.getByRole('option', { name: 'Agent Two' })).toBeVisible()
  await screenshot(`picker-${mode}`)
  await userEvent.keyboard('{Escape}')
  await page.viewport(420, 640)
  await screenshot(`panel-${mode}-narrow`)
})

// Follows each kind of control from the click to the backend call: a mode that is refused, a
// select, a switch made of two values, a boolean and an MCP server.
test('the agent gets what is chosen; what it refuses goes back, and says so', async () => {
  const setSessionMode = vi.fn<() => Promise<void>>().mockRejectedValue(new Error('Not in this folder'))
  const setSessionConfigOption = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  const setSessionMcpServer = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  const { change } = await drawSession({}, { setSessionMode, setSessionConfigOption, setSessionMcpServer })
  // The name matches as a part of the whole, so the locator still finds the button after the mode
  // in its name changes.
  const mode = page.getByRole('button', { name: 'Mode: ' })
  await userEvent.click(mode)
  await userEvent.keyboard('plan{Enter}')
  await expect.element(page.getByText('Not in this folder')).toBeVisible()
  // The mock rejects every call, so the button has to return to the mode that the record still
  // holds.
  await expect.element(mode).toHaveTextContent('Ask first')
  expect(setSessionMode).toHaveBeenCalledWith(expect.any(String), 'plan')

  await userEvent.click(settings)
  await userEvent.click(panel.getByRole('button', { name: 'Model: Swift' }))
  await userEvent.click(page.getByRole('option', { name: 'Deep' }))
  expect(setSessionConfigOption).toHaveBeenLastCalledWith(expect.any(String), 'model', 'Deep')
  // The mock resolves without touching the record, so the test itself supplies the record that a
  // backend would send after the change. It keeps 'web' and 'fast' for the steps below and drops
  // 'effort'.
  change({ configOptions: [select('model', 'model', 'Model', ['Swift', 'Deep'], 'Deep'), ...configOptions.slice(2)] })
  await expect.element(panel.getByRole('button', { name: 'Model: Deep' })).toBeVisible()

  // Two values are a switch.
  await userEvent.click(panel.getByRole('button', { name: 'More options' }))
  await userEvent.click(page.getByRole('menuitemcheckbox', { name: 'Fast mode' }))
  // The option is a select with the values off and on, so the checkbox has to send the string
  // 'on'. The boolean option below sends true instead.
  expect(setSessionConfigOption).toHaveBeenLastCalledWith(expect.any(String), 'fast', 'on')
  await userEvent.click(page.getByRole('menuitemcheckbox', { name: 'Search the web' }))
  expect(setSessionConfigOption).toHaveBeenLastCalledWith(expect.any(String), 'web', true)
  await userEvent.keyboard('{Escape}')
  await userEvent.click(panel.getByRole('button', { name: 'MCP servers: ' }))
  await userEvent.click(page.getByRole('menuitemcheckbox', { name: 'issues' }))
  expect(setSessionMcpServer).toHaveBeenCalledWith(expect.any(String), 'issues', false)
})

test('the mode in which an agent runs is named and explained, also where the agent has no options of its own', async () => {
  // The modes still come from the shared live state; only the options are taken away. The mode
  // therefore must not depend on them.
  await drawSession({ configOptions: undefined, currentModeId: 'plan' })
  const mode = page.getByRole('button', { name: 'Mode: ' })
  await expect.element(mode).toHaveTextContent('Plan only')
  await userEvent.click(mode)
  await expect.element(page.getByText('Changes nothing')).toBeVisible()
})

// The same picker leads to two different outcomes. An account of the same agent moves the session
// at once, while an agent of another kind can't take it over and needs a second click to open a
// draft.
test('another account takes the conversation, another agent begins a new one', async () => {
  const continueSessionAs = vi.fn<(...move: unknown[]) => Promise<unknown>>()
  continueSessionAs.mockResolvedValue({ sessionId: '', releasedHeldPrompts: 0, resumedWork: false })
  const openContinuationDraft = vi.fn<NonNullable<SessionPane['openContinuationDraft']>>()
  await drawSession({}, { continueSessionAs }, { openContinuationDraft })
  const agent = panel.getByRole('button', { name: 'Agent: ' })
  await userEvent.click(settings)
  await userEvent.click(agent)
  await userEvent.click(page.getByRole('option', { name: 'home@example.com' }))
  await expect.element(page.getByText('The session continues as home')).toBeVisible()
  expect(continueSessionAs).toHaveBeenCalledExactlyOnceWith(expect.any(String), 'home', undefined)

  await userEvent.click(agent)
  await userEvent.click(page.getByRole('option', { name: 'Agent Two' }))
  // Choosing the agent alone must not open anything yet; the draft waits for the button that is
  // clicked next.
  expect(openContinuationDraft).not.toHaveBeenCalled()
  await userEvent.click(page.getByRole('button', { name: 'Continue in a new session' }))
  // Agent Two's listed account is a CLI account, and the draft gets null for it rather than the id
  // 'other'.
  expect(openContinuationDraft).toHaveBeenCalledWith(expect.anything(), { adapterId: 'custom:two', accountId: null })
})

test('a program in a terminal takes another mode after a restart, which is offered', async () => {
  const restartSession = vi.fn<() => Promise<unknown>>().mockResolvedValue({ sessionId: '' })
  // The constant assertion keeps the literal types, without which the strings would widen and no
  // longer fit the record.
  const terminal = { strategy: 'terminal', terminalId: 'gone', state: 'idle' } as const
  // The change of mode itself succeeds here, so the offer of a restart is no reaction to an error.
  await drawSession(terminal, { restartSession, setSessionMode: async () => {} })
  await userEvent.click(page.getByRole('button', { name: 'Mode: ' }))
  await userEvent.click(page.getByRole('option', { name: 'Plan only' }))
  await expect.element(page.getByText('when it starts anew')).toBeVisible()
  await userEvent.click(page.getByRole('button', { name: 'Restart' }))
  expect(restartSession).toHaveBeenCalledOnce()
})

// The record already says that work is running, so the question comes before any call to the
// backend.
test('running work is stopped for a terminal only when the person says so', async () => {
  const switchSessionStrategy = vi.fn<() => Promise<unknown>>().mockResolvedValue({ sessionId: '' })
  await drawSession({ state: 'running' }, { switchSessionStrategy })
  await userEvent.click(settings)
  await userEvent.click(panel.getByRole('button', { name: 'Runs in: Chat' }))
  await userEvent.click(page.getByRole('option', { name: 'Terminal' }))
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('still at work')
  // Asserted while the dialog is open: a call made too early would otherwise go unnoticed, as the
  // later check would pass as well.
  expect(switchSessionStrategy).not.toHaveBeenCalled()
  await userEvent.click(page.getByRole('button', { name: 'Stop and switch' }))
  expect(switchSessionStrategy).toHaveBeenCalledWith(expect.any(String), 'terminal', { stopLiveWork: true })
})

// Here the record shows no running work, so the first attempt goes out and only the backend's
// refusal brings up the question. Confirming repeats the call with stopLiveWork.
test('words that stand unsent in a terminal are given up only when the person says so', async () => {
  const refusal = new CodedError('session_busy', 'No', { data: { work: 'input' } })
  const switchSessionStrategy = vi.fn<() => Promise<unknown>>().mockResolvedValue({ sessionId: '' })
  // Applies to the first call only; the second one gets the resolved value set above.
  switchSessionStrategy.mockRejectedValueOnce(refusal)
  await drawSession({}, { switchSessionStrategy })
  await userEvent.click(settings)
  await userEvent.click(panel.getByRole('button', { name: 'Runs in: Chat' }))
  await userEvent.click(page.getByRole('option', { name: 'Terminal' }))
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('words that you have not sent')
  await userEvent.click(page.getByRole('button', { name: 'Stop and switch' }))
  expect(switchSessionStrategy).toHaveBeenLastCalledWith(expect.any(String), 'terminal', { stopLiveWork: true })
})

// A terminated session has no live options, so its record's lists are empty and the choices have
// to come from the agent's capabilities.
test('a session that rests is resumed with other options, known from the catalogue, and on another account', async () => {
  const capabilities = {
    adapterId: 'custom:one',
    availableModes,
    currentModeId: 'ask',
    configOptionsByModel: { __default__: configOptions },
    defaultModelId: null,
    observation: { lifetime: 'one', order: 1 },
  } as unknown as CapabilityWireRecord
  const continueSessionAs = vi.fn<(...move: unknown[]) => Promise<unknown>>()
  continueSessionAs.mockResolvedValue({ sessionId: '', releasedHeldPrompts: 0, resumedWork: false })
  // The override has to win over the catalogue, whose model option has Swift as its current value;
  // the settings button is expected to say Deep.
  await drawSession(
    { state: 'terminated', configOptions: [], availableModes: [], overrides: { modelId: 'Deep' } },
    { getAdapterCapabilities: async () => capabilities, continueSessionAs },
  )
  await expect.element(settings).toHaveTextContent('Deep')
  await expect.element(page.getByRole('button', { name: 'Resume on work@example.com' })).toBeVisible()
  await screenshot('dormant')
  await page.viewport(420, 640)
  await screenshot('dormant-narrow')
  // The exact name is needed, because a partial match would also accept any longer name that
  // contains these words.
  await userEvent.click(page.getByRole('button', { name: 'Continue as', exact: true }))
  await userEvent.click(page.getByRole('menuitem', { name: 'home' }))
  expect(continueSessionAs).toHaveBeenCalledWith(expect.any(String), 'home', undefined)
})

test('a session that can not go on says so in whole words beside its ways on, however wide its pane is', async () => {
  await drawSession({ state: 'errored', lastError: { code: 'orbiter_identity_unknown', message: 'x' } })
  const badge = page.getByText('Unable to resume', { exact: true })
  await expect.element(page.getByRole('button', { name: 'Restart' })).toBeVisible()
  // Tries 16 widths, from 500 to 800 in steps of 20, since a layout can hold at both ends and
  // still cut the text somewhere between.
  for (let width = 500; width <= 800; width += 20) {
    await page.viewport(width, 640)
    const { clientWidth, scrollWidth } = badge.element()
    // Text that is cut makes scrollWidth larger than clientWidth. The width stands in both arrays
    // only so that a failure tells at which one it happened.
    expect([width, scrollWidth]).toEqual([width, clientWidth])
  }
})

// Everything that could fill the panel is taken away: the list of agents is cut to Agent Two, and
// there are no options, modes, accounts or MCP servers.
test('the panel of an agent that never started says that there is nothing to choose', async () => {
  await drawSession(
    { adapterId: 'custom:two', adapterName: 'Agent Two', configOptions: [], availableModes: [] },
    { listAdapters: async () => agents.slice(1), listClaudeAccounts: async () => [], listMcpServers: async () => null },
  )
  await userEvent.click(settings)
  await expect.element(panel).toHaveTextContent('This agent has nothing to choose here.')
})

// Saving also applies the preset to the session, so the call to applySessionPreset shows what was
// stored.
test('what is chosen is kept as a preset, and applied from then on', async () => {
  const applySessionPreset = vi.fn<(...preset: unknown[]) => Promise<void>>().mockResolvedValue(undefined)
  await drawSession({}, { applySessionPreset })
  await userEvent.click(settings)
  await userEvent.click(panel.getByRole('button', { name: 'Save as preset' }))
  const dialog = page.getByRole('dialog', { name: 'Save as preset' })
  await userEvent.type(dialog.getByRole('textbox', { name: 'Name' }), 'Careful')
  await screenshot('save-preset')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Preset saved')).toBeVisible()
  // Only the second argument is compared, and only the fields named here. The model and the mode
  // have fields of their own, while the remaining options go into configOverrides by id, with the
  // boolean kept as false rather than as text.
  expect(applySessionPreset.mock.lastCall?.[1]).toMatchObject({
    applied: { modelId: 'Swift', modeId: 'ask', configOverrides: { effort: 'Low', web: false, fast: 'off' } },
  })
})

test('an account without anything left is marked beside the composer, and can be left there', async () => {
  const continueSessionAs = vi.fn<(...move: unknown[]) => Promise<unknown>>()
  // The one released prompt is what the message at the end counts.
  continueSessionAs.mockResolvedValue({ sessionId: '', releasedHeldPrompts: 1, resumedWork: false })
  // The flag on the record is enough to show the mark, as the usage stub still returns no
  // snapshot.
  await drawSession({ limitHeld: true }, { continueSessionAs })
  await userEvent.click(page.getByRole('button', { name: 'usage limit reached' }))
  await screenshot('limited')
  await userEvent.click(page.getByRole('button', { name: 'home' }))
  await expect.element(page.getByText('1 waiting message is being sent')).toBeVisible()
})

// Covers the count of changes that wait for a restart: a switch adds one, a failed restart keeps
// it, a successful restart clears it, and a refused switch adds none.
test('switched servers of a program in a terminal wait for a restart that works', async () => {
  // The first restart fails and later ones succeed, because a value set for one call is used up
  // before the lasting one.
  const restartSession = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('Not now'))
  restartSession.mockResolvedValue(undefined)
  const setSessionMcpServer = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  // A hook can only run inside a component, so this one shows the hook's result as plain buttons,
  // with the real restart row below them.
  function Servers({ session }: { session: SessionRecord }) {
    const { mcp: shown, onOpenChange } = useSessionMcpServers(session, { enabled: true, terminal: true }, () => {})
    return (
      <>
        <button onClick={() => onOpenChange(true)}>Open</button>
        {shown?.servers.map(({ checked, name, onChange }) => (
          <button key={name} onClick={() => onChange(!checked)}>
            {name}
          </button>
        ))}
        {shown?.restart && <McpRestartRow {...shown.restart} />}
      </>
    )
  }
  await renderView({
    session: sessionOf(),
    agent: { listMcpServers: async () => mcp, setSessionMcpServer, restartSession },
    draw: (session) => <Servers session={session} />,
  })
  await userEvent.click(page.getByRole('button', { name: 'Open' }))
  const offer = page.getByText('1 change of MCP servers needs a restart')
  await userEvent.click(page.getByRole('button', { name: 'docs' }))
  await expect.element(offer).toBeVisible()
  const restart = page.getByRole('button', { name: 'Restart' })
  await userEvent.click(restart)
  await expect.element(page.getByText('Not now')).toBeVisible()
  // The failed restart has applied nothing, so the offer has to stay for another try.
  await expect.element(offer).toBeVisible()
  // A toast may cover the button.
  ;(restart.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(offer).not.toBeInTheDocument()

  // Queued only now, so that the first switch above succeeds and this one alone is refused.
  setSessionMcpServer.mockRejectedValueOnce(new Error('Not allowed'))
  await userEvent.click(page.getByRole('button', { name: 'docs' }))
  await expect.element(page.getByText('Not allowed')).toBeVisible()
  // The refused switch has changed nothing on the server's side, so there is nothing to restart
  // for.
  await expect.element(offer).not.toBeInTheDocument()
})
