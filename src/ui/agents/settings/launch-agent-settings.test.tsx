/*
 * Exercises the launch settings in a real browser, from the agent picker to the panel with model,
 * effort and place. `openPicker` mounts them in a small composer whose client is made of stubs,
 * and hands back spies for what the component reports. The tests then click and type as a person
 * would, and check both these reports and the texts on the buttons. A test replaces single client
 * methods where it needs another catalog, a failing install or different defaults.
 */
import { useState } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { SettingRow } from '#common/settings/welcome-state.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { FitStageScope } from '#ui/components/fit/fit-stage.tsx'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { rememberLaunchChoice } from './stored-launch-choice.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { modeShedAt } from './composer-agent-settings.tsx'
import { LaunchAgentSettings, type LaunchAgentSettingsProps } from './launch-agent-settings.tsx'

/**
 * The first value is the current one, and each value is its own name, so a test can look for the
 * same word on screen and in the reported pick.
 */
const select = (id: string, category: string, name: string, values: string[]) =>
  ({
    id,
    name,
    category,
    type: 'select',
    currentValue: values[0]!,
    options: values.map((value) => ({ value, name: value })),
  }) as SessionConfigOption

/**
 * Builds a new record on each call, so a test may add an option to its copy without changing what
 * the others get.
 */
const catalog = (adapterId: string): CapabilityWireRecord => ({
  adapterId,
  lastUpdatedAt: '2026-01-01T00:00:00Z',
  source: 'probe',
  uniformModelOptions: true,
  availableModes: [
    { id: 'ask', name: 'Ask first' },
    { id: 'plan', name: 'Plan only' },
  ],
  currentModeId: 'ask',
  defaultModelId: null,
  configOptionsByModel: {
    __default__: [
      select('model', 'model', 'Model', ['Swift', 'Deep']),
      select('effort', 'thought_level', 'Thinking', ['Low', 'High']),
    ],
  },
  observation: { lifetime: 'a', order: 1 },
})

const strategies = ['acp', 'terminal']
const pickers = { model: true, mode: true, config: true }
/**
 * Three cases: an installed agent with accounts and a choice of place, a custom one that isn't
 * installed but is still offered in the picker, and one that has to be installed first and has an
 * installer for it.
 */
const agents = [
  {
    id: 'one',
    name: 'Agent One',
    enabled: true,
    installed: true,
    supportsMultiAccount: true,
    terminal: { strategies, defaultStrategy: 'acp', pickers },
  },
  { id: 'custom:two', name: 'Agent Two', enabled: true, installed: false },
  { id: 'three', name: 'Agent Three', enabled: true, installed: false, installers: [{ id: 'npm', command: 'npm i' }] },
] as AgentListEntry[]
/**
 * All of them belong to the first agent; only "old" is signed out and has no login.
 */
const accounts = ['cli', 'home', 'old'].map((id) => ({
  id,
  baseAdapterId: 'one',
  isCli: id === 'cli',
  label: id,
  login: id === 'old' ? null : `${id}@example.com`,
  signedOut: id === 'old',
})) as ListedAgentAccount[]

/**
 * `start` is laid over empty overrides, `more` replaces methods of the agent client, and `stored`
 * is what the settings query answers. `inherit` adds the entry for the default.
 */
async function openPicker(
  start: Partial<SessionLaunchOverrides> = {},
  more: object = {},
  stored: SettingRow[] = [],
  inherit?: LaunchAgentSettingsProps['inherit'],
) {
  const onChange = vi.fn<(value: SessionLaunchOverrides, picked: string) => void>()
  const onCorrect = vi.fn<(value: SessionLaunchOverrides) => void>()
  const onStrategy = vi.fn<(strategy: string) => void>()
  // Keeps the value in state, so that each pick comes back to the component as its new value and
  // later picks build on earlier ones.
  function Composer() {
    const [value, setValue] = useState<SessionLaunchOverrides>({ ...noLaunchOverrides, ...start })
    return (
      <div style={{ display: 'flex', justifyContent: 'flex-end', padding: '300px 24px 0' }}>
        <input aria-label="Prompt" />
        <FitStageScope stage={innerWidth < 400 ? modeShedAt : 0}>
          <LaunchAgentSettings
            value={value}
            onChange={(next, picked) => {
              // The spy sees the same value that is then stored; `onCorrect` has a spy of its own,
              // so a test can tell a correction from a pick.
              onChange(next, picked)
              setValue(next)
            }}
            onCorrect={(next) => {
              onCorrect(next)
              setValue(next)
            }}
            strategy={undefined}
            onStrategyChange={onStrategy}
            worktreePath={undefined}
            repoId={null}
            {...(inherit && { inherit })}
          />
        </FitStageScope>
      </div>
    )
  }
  await openTestWindow({
    pages: { dashboard: Composer },
    client: {
      app: { getSettings: async () => stored } as never,
      agent: {
        listAdapters: async () => agents,
        listClaudeAccounts: async () => accounts,
        getUsageSnapshot: async (adapterId: string) => ({ adapterId, snapshot: null, error: null }),
        getAdapterAuthStatus: async () => ({ authenticated: true }),
        getAdapterCapabilities: async (adapterId: string) => catalog(adapterId),
        refreshAdapterCapabilities: async () => null,
        getAgentDefaults: async () => null,
        refreshDefaultEffort: async () => {},
        ...more,
      } as never,
    },
  })
  return { onChange, onCorrect, onStrategy }
}

/**
 * Names match by part, so this finds the button whichever agent it shows. The colon keeps "Agent
 * settings" out.
 */
const agentButton = page.getByRole('button', { name: 'Agent: ' })
const panel = page.getByRole('dialog', { name: 'Agent settings' })
const screenshot = (name: string) =>
  page.screenshot({ path: `../../../../.cache/screenshots/launch-agent-${name}.png` })

// Storage is emptied so that no test sees what an earlier one left there. The width of 900 is
// above the limit of 400 in `Composer`, so the mode has its own menu unless a test narrows the
// page.
beforeEach(async () => {
  localStorage.clear()
  await page.viewport(900, 700)
})

test('whoever has looked at the settings writes on where they were', async () => {
  await openPicker({ adapterIdOverride: 'one' })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await userEvent.type(prompt, 'Write')
  await userEvent.click(page.getByRole('button', { name: 'Agent settings' }))
  await expect.element(panel).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  // Typed without a click on the prompt first: the text becomes "Write on" only if the focus is
  // back in the field.
  await userEvent.keyboard(' on')
  await expect.element(prompt).toHaveValue('Write on')
})

test('an agent is picked with its account, and then with its model, mode and place', async () => {
  const { onChange, onStrategy } = await openPicker()
  await userEvent.click(agentButton)
  await expect.element(page.getByRole('option', { name: 'Agent Two' })).toBeVisible()
  await expect.element(page.getByRole('option', { name: 'old Signed out' })).toBeVisible()
  await screenshot('picker')
  // The letters go to the search of the open menu, and Enter takes the row that is left.
  await userEvent.keyboard('home{Enter}')
  expect(onChange).toHaveBeenLastCalledWith(
    { ...noLaunchOverrides, adapterIdOverride: 'one', accountId: 'home' },
    'agent',
  )
  await expect.element(agentButton).toHaveTextContent('Agent One · home')

  await userEvent.click(page.getByRole('button', { name: 'Mode: Ask first' }))
  await userEvent.keyboard('plan{Enter}')
  // The summary still says "Default" after a mode was picked, as at this width the mode is shown
  // on its own button.
  await userEvent.click(page.getByRole('button', { name: 'Agent settings: Default' }))
  await userEvent.click(panel.getByRole('button', { name: 'Model: Default model' }))
  await userEvent.keyboard('deep{Enter}')
  await userEvent.click(panel.getByRole('button', { name: 'Effort: Default effort' }))
  await userEvent.keyboard('high{Enter}')
  // The mode from the earlier step has to survive the picks of model and effort. The search was
  // typed in lower case, but the reported values are those of the catalog.
  expect(onChange).toHaveBeenLastCalledWith(
    expect.objectContaining({ modelId: 'Deep', modeId: 'plan', configOverrides: { effort: 'High' } }),
    'option',
  )
  await userEvent.click(panel.getByRole('button', { name: 'Runs in: Chat' }))
  await userEvent.keyboard('terminal{Enter}')
  // Where the agent runs is reported through its own callback and isn't part of the overrides.
  expect(onStrategy).toHaveBeenCalledWith('terminal')
  await screenshot('panel')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Agent settings: Deep · High' })).toBeVisible()
})

// Both cases start with "allow" set to "On" and then pick "plan". With "ask" picked before, only
// the effort is left; with no mode picked before, "allow" stays beside it.
test.each([
  ['goes with the mode that was picked before, as in the picks of an earlier session', 'ask', {}],
  ['stays when a mode is picked after it', null, { allow: 'On' }],
])('what lets an agent do everything %s', async (_what, modeId, kept) => {
  const known = catalog('one')
  // The option is put into the catalog too, so that it is one the agent really offers.
  known.configOptionsByModel.__default__!.push(select('allow', 'permissions', 'Allow all', ['Off', 'On']))
  const start = { adapterIdOverride: 'one', modeId, configOverrides: { effort: 'High', allow: 'On' } }
  const { onChange } = await openPicker(start, { getAdapterCapabilities: async () => known })
  await userEvent.click(page.getByRole('button', { name: 'Mode: ' }))
  await userEvent.keyboard('plan{Enter}')
  const { configOverrides, modeId: picked } = onChange.mock.lastCall![0]
  expect([picked, configOverrides]).toEqual(['plan', { effort: 'High', ...kept }])
})

test('a picked mode, which the next task gets too, is also in sight where there is no room to choose it', async () => {
  // Has to come before `openPicker`, because `Composer` reads the width when it renders: 390 is
  // below 400, which gives the stage at which the mode moves into the panel.
  await page.viewport(390, 700)
  await openPicker({ adapterIdOverride: 'one', modeId: 'plan' })
  const settings = page.getByRole('button', { name: 'Agent settings: Default · Plan only' })
  await expect.element(settings.getByText('Plan only')).toBeVisible()
})

// The remembered choice is the same in both cases. Account and model come back either way, but
// with an `inherit` entry the mode stays null.
test.each([
  ['a task gets back the mode that it was last used in', undefined, 'plan'],
  ['an automation begins in its own mode', { label: 'Any agent', description: '' }, null],
])('an agent that is picked for %s', async (_what, inherit, modeId) => {
  const { onChange } = await openPicker({}, {}, [], inherit)
  // Stored when the picker is already on screen, so a choice read just once at the start wouldn't
  // be enough to pass.
  rememberLaunchChoice({
    ...noLaunchOverrides,
    adapterIdOverride: 'one',
    accountId: 'home',
    modelId: 'Deep',
    modeId: 'plan',
  })
  await userEvent.click(agentButton)
  await userEvent.keyboard('home{Enter}')
  expect(onChange).toHaveBeenLastCalledWith(
    expect.objectContaining({ accountId: 'home', modelId: 'Deep', modeId }),
    'agent',
  )
})

// Both rows have "terminal" as the setting for all agents. The second adds a setting for this
// agent alone, which wins and is shown as "Chat". The values are JSON, hence the quotes inside the
// strings.
test.each([
  ['Terminal', 'was chosen for all', []],
  ['Chat', 'was chosen for it', [{ key: agentSettingKey('one', 'strategy'), value: '"acp"' }]],
])('an agent is shown to run in: %s, as %s', async (name, _why, own) => {
  await openPicker({ adapterIdOverride: 'one' }, {}, [{ key: 'agents.defaultStrategy', value: '"terminal"' }, ...own])
  await userEvent.click(page.getByRole('button', { name: 'Agent settings: Default' }))
  await expect.element(panel.getByRole('button', { name: `Runs in: ${name}` })).toBeVisible()
})

test('the default effort is named with the level that the agent applies to the chosen model', async () => {
  const refreshDefaultEffort = vi.fn<(...args: unknown[]) => Promise<void>>(async () => {})
  // "Swift" is the current model of the catalog, so its level is named while no model is picked.
  // "Deep" has none, so the button falls back to the plain label after the switch.
  const getAgentDefaults = async () => ({ effortByModel: { Swift: 'High', Deep: null } })
  await openPicker({ adapterIdOverride: 'one' }, { getAgentDefaults, refreshDefaultEffort })
  await userEvent.click(page.getByRole('button', { name: 'Agent settings: Default' }))
  // Opening the panel is what asks for a fresh default, here for an agent without a picked account
  // or model.
  expect(refreshDefaultEffort).toHaveBeenCalledWith('one', null, null)
  await expect.element(panel.getByRole('button', { name: 'Effort: Default effort (High)' })).toBeVisible()
  await screenshot('default-effort')
  await userEvent.click(panel.getByRole('button', { name: 'Model: Default model' }))
  await userEvent.keyboard('deep{Enter}')
  // Has to be exact: a match by part would also accept the label with "(High)" behind it.
  await expect.element(panel.getByRole('button', { name: 'Effort: Default effort', exact: true })).toBeVisible()
})

test('what an account no longer offers is given up', async () => {
  // The only model on offer is "Swift", so the picked "Gone" has to go, while the mode "plan" is
  // still in the catalog and stays.
  const modelCatalogs = { '': { ...catalog('one'), modelOption: select('model', 'model', 'Model', ['Swift']) } }
  const { onCorrect } = await openPicker(
    { adapterIdOverride: 'one', modelId: 'Gone', modeId: 'plan' },
    { getAdapterCapabilities: async () => ({ ...catalog('one'), modelCatalogs }) },
  )
  // The catalog arrives later, hence the wait. Comparing the whole list of calls also proves that
  // one correction was made and not several.
  await vi.waitFor(() =>
    expect(onCorrect.mock.calls).toEqual([[expect.objectContaining({ modelId: null, modeId: 'plan' })]]),
  )
  await expect.element(page.getByRole('button', { name: 'Mode: Plan only' })).toBeVisible()
})

test('an agent that is missing is installed, and then chosen', async () => {
  const installAdapter = vi.fn<() => Promise<{ exitCode: number }>>(async () => ({ exitCode: 0 }))
  const { onChange } = await openPicker({}, { installAdapter })
  await userEvent.click(agentButton)
  await userEvent.click(page.getByRole('option', { name: 'Install another agent' }))
  await userEvent.click(page.getByRole('button', { name: 'Install Agent Three' }))
  // The second argument is the id of the installer listed for that agent, not its command.
  await vi.waitFor(() => expect(installAdapter).toHaveBeenCalledWith('three', 'npm'))
  expect(onChange).toHaveBeenLastCalledWith(expect.objectContaining({ adapterIdOverride: 'three' }), 'agent')
})

test('whoever comes back to an install finds it at work, and then why it failed', async () => {
  // A promise that the test settles itself, so the install stays at work for as long as the dialog
  // is closed and opened again.
  const installing = Promise.withResolvers<never>()
  await openPicker({}, { installAdapter: () => installing.promise })
  const install = page.getByRole('button', { name: 'Install Agent Three' })
  const openInstalls = async () => {
    await userEvent.click(agentButton)
    await userEvent.click(page.getByRole('option', { name: 'Install another agent' }))
  }
  await openInstalls()
  await userEvent.click(install)
  await userEvent.keyboard('{Escape}')
  // Makes sure that the dialog is really gone; otherwise the busy button below could be the one
  // from before.
  await expect.element(install).not.toBeInTheDocument()
  await openInstalls()
  await expect.element(install).toHaveAttribute('aria-busy', 'true')
  // Rejected only after the dialog was opened a second time, so the error has to reach a dialog
  // that didn't start the install.
  installing.reject(new Error('npm is missing'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('npm is missing')
})

test('an install that another page began is shown at work, and can be cancelled', async () => {
  const cancelAdapterMutation = vi.fn<(adapterId: string) => Promise<boolean>>(async () => true)
  // Nothing is installed from this page, so the busy state can come only from the `installing`
  // flag in the list.
  const listAdapters = async () =>
    agents.map((agent) => (agent.id === 'three' ? { ...agent, installing: true } : agent))
  await openPicker({}, { listAdapters, cancelAdapterMutation })
  await userEvent.click(agentButton)
  await userEvent.click(page.getByRole('option', { name: 'Install another agent' }))
  const install = page.getByRole('button', { name: 'Install Agent Three' })
  await expect.element(install).toHaveAttribute('aria-busy', 'true')
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }))
  expect(cancelAdapterMutation).toHaveBeenCalledWith('three')
})

// The first id is in no list, so no name is found and the button says that the agent was removed.
// In the second case the agent is found but its account isn't, so the text can still name the
// agent.
test.each([
  ['agent', { adapterIdOverride: 'custom:gone' }, 'Agent was removed: choose another'],
  ['account', { adapterIdOverride: 'one', accountId: 'gone' }, 'Agent One: account not found, choose another'],
])('an %s that was removed since it was chosen is not passed over in silence', async (_name, start, told) => {
  await openPicker(start)
  await expect.element(page.getByText(told)).toBeVisible()
})
