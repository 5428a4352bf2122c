/*
 * Drives the MCP dialog in a real browser page against a fake back end. `openManager` opens a test
 * window with default answers, lets a test replace them, and presses the button that opens the
 * dialog. The tests then act through roles and labels, send back-end events with `emit`, and check
 * both what is shown and what the fake was asked. Promises that a test settles itself, and mocks
 * whose answers change midway, put it in control of the order of events.
 */
import { toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { McpListing, McpLogin, McpToggle } from '#common/agents/mcp-servers.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ManageMcpServers } from './manage-mcp-servers.tsx'
import type { PendingMcpLaunch } from './use-mcp-changes.ts'

const agents = ['One', 'Two'].map((name) => ({
  id: name.toLowerCase(),
  name: `Agent ${name}`,
  enabled: true,
  installed: true,
})) as AgentListEntry[]
const accounts = ['cli', 'home'].map((id) => ({
  id,
  baseAdapterId: 'one',
  isCli: id === 'cli',
  label: id,
  login: `${id}@example.com`,
})) as ListedAgentAccount[]

/**
 * The defaults describe a server that is on in the configuration, so a test names just what
 * differs. Its scope matters beyond display: `useMcpSwitch` builds ids such as `user:docs` from
 * it.
 */
const server = (name: string, more: Partial<McpListing['servers'][number]> = {}) => ({
  name,
  scope: 'user' as const,
  enabled: true,
  toggleable: true,
  toggleLevel: 'global' as const,
  transport: 'stdio' as const,
  ...more,
})
/**
 * Covers three kinds of server: a plain local one, a remote one with a sign-in, and one that is
 * off in the agent's own configuration, for which `isServerOn` answers false whatever a launch
 * overrides.
 */
const listing = (more: Partial<McpListing> = {}): McpListing => ({
  servers: [
    server('docs'),
    server('issues', { transport: 'http', auth: { canLogout: true } }),
    server('database-of-the-whole-company-with-a-long-name', {
      scope: 'project',
      offInAgentConfig: true,
      enabled: false,
    }),
  ],
  addScopes: ['user', 'project'],
  addTransports: ['stdio', 'http'],
  appliesLive: true,
  sessionSwitches: true,
  toolSwitches: true,
  ...more,
})

/**
 * `agent` is spread after the default answers, so a handler given by a test replaces the default
 * of the same name. The dialog is open when this resolves, but its servers may still be loading.
 */
async function openManager(agent: FakeRequests['agent'] = {}, launch?: PendingMcpLaunch) {
  const { emit, events } = createEventHub()
  const onChanged = vi.fn<(id: string, kind: string) => void>()
  const { queryClient } = await openTestWindow({
    pages: {
      dashboard: () => <ManageMcpServers target={{ adapterId: 'one', cwd: '/shop' }} {...{ launch, onChanged }} />,
    },
    client: {
      events,
      agent: {
        listAdapters: async () => agents,
        listClaudeAccounts: async () => accounts,
        listMcpServers: async () => listing(),
        listMcpAuthStatus: async () => ({ issues: 'signed-out' }),
        ...agent,
      },
    },
  })
  await page.getByRole('button', { name: 'Manage MCP servers' }).click()
  return { emit, onChanged, queryClient }
}
/**
 * `expect.element` tries again until the attribute fits or time runs out, so these helpers must be
 * awaited and can follow a click directly.
 */
const isOn = (name: string) =>
  expect.element(page.getByRole('switch', { name })).toHaveAttribute('aria-checked', 'true')
const isOff = (name: string) =>
  expect.element(page.getByRole('switch', { name })).toHaveAttribute('aria-checked', 'false')
const screenshot = (name: string) => page.screenshot({ path: `../../../../.cache/screenshots/mcp-${name}.png` })

beforeEach(async () => {
  localStorage.clear()
  // They would lie over what the next test presses.
  toast.dismiss()
  // One test narrows the window to 390 pixels, so the size is set anew before each test.
  await page.viewport(900, 700)
})

test('switches that overlap show at once, a refused one goes back, and the list is read once after the last', async () => {
  // Each switch request stays open until the test settles the promise stored under its server's
  // name. That lets `docs` fail while `issues` is still on its way.
  const answers = new Map<string, PromiseWithResolvers<void>>()
  // The back end keeps answering that `docs` is on and `issues` is off, even after the switches. A
  // read therefore becomes visible by turning `issues` back off.
  const listMcpServers = vi.fn<() => Promise<McpListing>>(async () =>
    listing({ servers: [server('docs'), server('issues', { enabled: false })] }),
  )
  const { emit } = await openManager({
    listMcpServers,
    setMcpEnabled({ name }: McpToggle) {
      answers.set(name, Promise.withResolvers())
      return answers.get(name)!.promise
    },
  })
  await page.getByRole('switch', { name: 'docs' }).click()
  await page.getByRole('switch', { name: 'issues' }).click()
  await isOff('docs')
  await isOn('issues')
  // Both requests are open now, and neither has led to a read. The count taken here must still
  // hold after the failure and the event below.
  const reads = listMcpServers.mock.calls.length
  answers.get('docs')!.reject(new Error('It is needed'))
  await expect.element(page.getByText('It is needed')).toBeVisible()
  // One switch is still on its way, so `readAfterMcpSwitches` stores this read instead of running
  // it.
  emit('mcp-servers-changed', { adapterId: 'one', cwd: null, accountId: null })
  await isOn('docs')
  await isOn('issues')
  expect(listMcpServers).toHaveBeenCalledTimes(reads)
  // The last open switch ends, the count falls to 0 and the stored reads run. `issues` goes off
  // because the fresh listing says so, which proves that the read took place.
  answers.get('issues')!.resolve()
  await isOff('issues')
})

test('a launch has switches of its own, which go when they say what the configuration says', async () => {
  const onChange = vi.fn<PendingMcpLaunch['onChange']>()
  // The configuration has `docs` on and the launch has it off, so the launch's value must be the
  // one shown.
  const { onChanged } = await openManager({}, { overrides: { docs: false }, onChange })
  await isOff('docs')
  await page.getByRole('switch', { name: 'docs' }).click()
  await page.getByRole('switch', { name: 'issues' }).click()
  // Switching `docs` on matches the configuration, so its override is taken away with null.
  // Switching `issues` off differs from the configuration, so false is stored.
  expect(onChange.mock.calls).toEqual([
    ['docs', null],
    ['issues', false],
  ])
  expect(onChanged).toHaveBeenLastCalledWith('user:issues', 'toggle')
})

test('a server is added and changed in a form that says what is wrong, and keeps what was typed', async () => {
  const addMcpServer = vi.fn<NonNullable<NonNullable<FakeRequests['agent']>['addMcpServer']>>()
  // The first request is refused and later ones succeed, so one form goes through both outcomes.
  addMcpServer.mockRejectedValueOnce(new Error('An MCP server named "web" already exists')).mockResolvedValue(undefined)
  await openManager({ addMcpServer })
  await page.getByRole('button', { name: 'Add server' }).click()
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await expect.element(page.getByText('Enter a name.')).toBeVisible()
  // The focus is more than a nicety here: the keyboard input below goes to whatever has the focus,
  // without naming a field.
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  await screenshot('form-empty')
  await userEvent.keyboard('web')
  await page.getByLabelText('Command').fill('npx')
  await page.getByLabelText('Arguments').fill('-y\nweb-server')
  await page.getByLabelText('Environment variables').fill('KEY=a b')
  await userEvent.click(page.getByRole('button', { name: 'Add', exact: true }))
  await expect.element(page.getByRole('dialog').getByText('already exists')).toBeVisible()
  // Changing the name must take the back end's refusal away, since it was about the former name.
  await page.getByRole('textbox', { name: 'Name' }).fill('web2')
  await expect.element(page.getByRole('dialog').getByText('already exists')).not.toBeInTheDocument()
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(addMcpServer).toHaveBeenCalledTimes(2))
  // Arguments are split by line, so `-y` and `web-server` become two entries, while the space in
  // `KEY=a b` stays part of the value.
  expect(addMcpServer.mock.lastCall).toEqual([
    {
      adapterId: 'one',
      accountId: null,
      cwd: '/shop',
      scope: 'user',
      name: 'web2',
      definition: { transport: 'stdio', command: 'npx', args: ['-y', 'web-server'], env: { KEY: 'a b' } },
    },
  ])

  await page.getByRole('button', { name: 'Actions for issues' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await page.getByLabelText('Address').fill('https://example.com/new')
  await screenshot('form-edit')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(addMcpServer).toHaveBeenCalledTimes(3))
  // Saving an edit goes through `addMcpServer` as well; `replace` is what tells it apart from
  // adding a server whose name is taken.
  expect(addMcpServer.mock.lastCall![0]).toMatchObject({
    name: 'issues',
    definition: { transport: 'http', url: 'https://example.com/new' },
    replace: true,
  })
})

test('a server is signed in to from its tools, and what was begun ends with the dialog', async () => {
  // Counted up as a login starts, so the ids are `login 1` and `login 2`. `loginOf` reads the
  // current number, so events built later belong to the newest login.
  let logins = 0
  const loginOf = (phase: McpLogin['phase']): McpLogin => ({
    adapterId: 'one',
    accountId: null,
    cwd: '/shop',
    name: 'issues',
    scope: 'user',
    loginId: `login ${logins}`,
    phase,
    ...(phase === 'waiting' && { url: 'https://example.com/login' }),
  })
  const cancelMcpLogin = vi.fn<(id: string) => Promise<void>>().mockResolvedValue(undefined)
  const approveMcpLoginConsent = vi.fn<(id: string) => Promise<void>>().mockResolvedValue(undefined)
  const { emit } = await openManager({
    listMcpTools: async ({ name }) =>
      name === 'issues'
        ? { probed: false, tools: [], needsAuth: true }
        : { probed: true, tools: [{ name: 'search', description: 'Finds pages', enabled: true }] },
    async startMcpLogin() {
      logins++
      return loginOf('waiting')
    },
    cancelMcpLogin,
    approveMcpLoginConsent,
  })
  // The pattern is tied to the start of the name, so it doesn't match `Actions for docs`.
  await page.getByRole('button', { name: /^docs/ }).click()
  await isOn('search')
  await page.getByRole('button', { name: /^issues/ }).click()
  await expect.element(page.getByText('Sign in to see its tools.')).toBeVisible()
  for (const mode of ['light', 'dark']) {
    document.documentElement.className = mode
    await screenshot(`list-${mode}`)
  }
  await page.viewport(390, 700)
  await screenshot('list-narrow')

  const signIn = page.getByRole('button', { name: 'Sign in to issues' })
  await signIn.click()
  await expect.element(page.getByLabelText('Sign-in link')).toHaveValue('https://example.com/login')
  await screenshot('login')
  await userEvent.keyboard('{Escape}')
  // Escape must cancel the login that was waiting, by its own id.
  await vi.waitFor(() => expect(cancelMcpLogin.mock.calls).toEqual([['login 1']]))
  await signIn.click()
  await expect.element(page.getByLabelText('Sign-in link')).toBeVisible()
  // Carries the id `login 2`, because the second sign-in has begun by now.
  emit('mcp-login-changed', { ...loginOf('consent'), message: 'Trust this server?' })
  await expect.element(page.getByText('Trust this server?')).toBeVisible()
  // A double click presses the button twice, yet one approval may be sent.
  await page.getByRole('button', { name: 'Continue' }).dblClick()
  expect(approveMcpLoginConsent.mock.calls).toEqual([['login 2']])
  emit('mcp-login-changed', loginOf('succeeded'))
  await expect.element(page.getByText('You are signed in to issues')).toBeVisible()
  // Still the one cancellation from Escape: a login that succeeded isn't cancelled afterwards.
  expect(cancelMcpLogin).toHaveBeenCalledTimes(1)
})

test('a sign-in to a server that ended while the connection was lost is noticed when it is back', async () => {
  // Read anew by each status request, so the test can change the answer while the dialog is open.
  let status: 'signed-in' | 'signed-out' = 'signed-out'
  const { emit } = await openManager({
    listMcpAuthStatus: async () => ({ issues: status }),
    startMcpLogin: async (server) => ({
      ...server,
      accountId: null,
      loginId: 'login',
      phase: 'waiting',
      url: 'https://example.com/login',
    }),
  })
  await page.getByRole('button', { name: 'Sign in to issues' }).click()
  await expect.element(page.getByLabelText('Sign-in link')).toBeVisible()
  // The login ends without an `mcp-login-changed` event, as if it had been lost. After
  // `reconnect`, success has to be found from the status.
  status = 'signed-in'
  emit('reconnect')
  await expect.element(page.getByText('You are signed in to issues')).toBeVisible()
})

test('a server is copied to another agent, and removed once the person agrees', async () => {
  const copyMcpServer = vi.fn<(copy: unknown) => Promise<void>>().mockResolvedValue(undefined)
  const removeMcpServer = vi.fn<(ref: unknown) => Promise<void>>().mockResolvedValue(undefined)
  await openManager({ copyMcpServer, removeMcpServer })
  const actions = page.getByRole('button', { name: 'Actions for docs' })
  await actions.click()
  await page.getByRole('menuitem', { name: 'Copy to…' }).click()
  // `Agent Two` is already chosen, being the one agent besides the server's own.
  await expect.element(page.getByRole('combobox', { name: 'Agent' })).toHaveTextContent('Agent Two')
  await screenshot('copy')
  await page.getByRole('button', { name: 'Copy', exact: true }).click()
  await expect.element(page.getByText('docs is copied to Agent Two')).toBeVisible()
  expect(copyMcpServer.mock.lastCall![0]).toMatchObject({ to: { adapterId: 'two', scope: 'user', name: 'docs' } })
  await actions.click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  // The menu item just asks; the request may go out after the button in the alert dialog is
  // pressed.
  expect(removeMcpServer).not.toHaveBeenCalled()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await vi.waitFor(() => expect(removeMcpServer).toHaveBeenCalledTimes(1))
})

test('a configuration that somebody breaks while a form is open closes nothing', async () => {
  const listMcpServers = vi.fn<() => Promise<McpListing>>(async () => listing())
  const { queryClient } = await openManager({ listMcpServers })
  await page.getByRole('button', { name: 'Add server' }).click()
  await page.getByLabelText('Command').fill('npx')
  // From here on a read succeeds but carries a `readError` and no servers. `McpServerManager` must
  // keep the earlier listing, or the form would be unmounted with its text.
  listMcpServers.mockResolvedValue(listing({ servers: [], addScopes: [], readError: 'Line 3 is wrong' }))
  await queryClient.invalidateQueries()
  await expect.element(page.getByText("The agent's configuration could not be read")).toBeInTheDocument()
  await expect.element(page.getByLabelText('Command')).toHaveValue('npx')
})

test('a form that was written in asks before Escape closes it', async () => {
  await openManager({})
  await page.getByRole('button', { name: 'Add server' }).click()
  await page.getByLabelText('Command').fill('npx')
  await userEvent.keyboard('{Escape}')
  // Cancel dismisses the question and not the form, so the second Escape has to ask again.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await expect.element(page.getByLabelText('Command')).toHaveValue('npx')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  await expect.element(page.getByLabelText('Command')).not.toBeInTheDocument()
})

test('a configuration that could not be read says why', async () => {
  await openManager({
    // The very first read has an error, so no listing was ever kept and the notice stands alone.
    // Its reason appears on hover.
    listMcpServers: async () => listing({ servers: [], addScopes: [], readError: 'Line 3 is wrong' }),
  })
  await userEvent.hover(page.getByRole('button', { name: "The agent's configuration could not be read" }))
  await expect.element(page.getByText('Line 3 is wrong')).toBeVisible()
  await screenshot('unreadable')
})
