/*
 * Mounts the agent editors in a test window and checks what ends up stored when another window
 * changes the same entry while the form is open. A map plays the settings store: the page reads
 * and writes it through the stubbed client, while the tests change it directly. Both editing tests
 * type first, then change the entry elsewhere, then save, so that the save meets an entry that
 * differs from the opened one. The last test mounts a dialog alone and reads its text.
 */
import type { ComponentType } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { agentPresetsKey } from '#common/agents/selection/launch-options.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SubpageContext, type SubpagePlacement } from '#ui/components/settings/subpage.tsx'
import { SignOutDialog } from './accounts/sign-out-dialog.tsx'
import { CustomAgentEditor } from './custom/custom-agent-editor.tsx'
import { PresetEditor } from './presets/preset-editor.tsx'

/**
 * The cast goes through `unknown` because the object is not checked against the full type of the
 * context.
 */
const placement = { introSlot: null, unsavedConfirm: null, onSubpageChange() {}, nameSubpage() {} } as unknown

/** Opens an editor over one stored entry; the other windows change `settings`. */
async function openEditor(key: string, entry: object, Editor: ComponentType) {
  // Settings are kept as text, so the entry is wrapped in a list and serialized, as the editors
  // read a list under the key.
  const settings = new Map([[key, JSON.stringify([entry])]])
  await openTestWindow({
    pages: {
      dashboard: () => (
        <SubpageContext value={placement as SubpagePlacement}>
          <Editor />
        </SubpageContext>
      ),
    },
    client: {
      app: {
        getSettings: async () => [...settings].map(([each, value]) => ({ key: each, value })),
        setSetting: async (each, value) => void settings.set(each, value),
      },
      agent: { listAdapters: async () => [], listAgentAccounts: async () => [] } as never,
      aiTriggers: { listTriggers: async () => [] },
    },
  })
  return {
    // Writes to the map without any call from the page, and replaces the whole list by the one
    // changed entry.
    saveElsewhere: (changed: object) => settings.set(key, JSON.stringify([changed])),
    stored: () => JSON.parse(settings.get(key)!)[0],
  }
}

test('a preset that is edited in two windows keeps what each of them changed', async () => {
  const options = { modelId: 'quick', modeId: null, configOverrides: {}, launchConfigOverrides: {} }
  const preset = { id: 'a', name: 'Swift', adapterId: 'codex', options }
  const editor = await openEditor(agentPresetsKey, preset, () => <PresetEditor presetId="a" onClose={() => {}} />)
  await page.getByRole('textbox', { name: 'Name' }).fill('Swifter')
  // The name is changed on both sides, the agent and the model only here. The typed name wins, and
  // the rest comes from this entry.
  const elsewhere = { ...preset, name: 'Slow', adapterId: 'claude', options: { ...options, modelId: 'large' } }
  editor.saveElsewhere(elsewhere)
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await expect.poll(editor.stored).toEqual({ ...elsewhere, name: 'Swifter' })
})

test('an own agent that is edited in two windows keeps what each of them changed', async () => {
  const agent = {
    id: 'a',
    name: 'Robot',
    command: 'robot',
    args: [],
    kind: 'acp',
    env: { OLD: 'sealed-1', KEY: 'sealed-2' },
  }
  const editor = await openEditor(customAgentsKey, agent, () => <CustomAgentEditor agentId="a" onClose={() => {}} />)
  const variables = page.getByRole('textbox', { name: 'Environment' })
  await expect.element(variables).toHaveValue('OLD=••••••••\nKEY=••••••••')
  await variables.fill('KEY=••••••••\nMINE=1')
  // `OLD` is dropped in the form and `MINE` is added there, while this side seals `KEY` anew and
  // adds `THEIRS`. The form still shows dots for `KEY`, which counts as untouched, so `sealed-3`
  // must survive.
  editor.saveElsewhere({ ...agent, command: 'robot-2', env: { OLD: 'sealed-1', KEY: 'sealed-3', THEIRS: 'sealed-4' } })
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await expect
    .poll(editor.stored)
    .toEqual({ ...agent, command: 'robot-2', env: { KEY: 'sealed-3', THEIRS: 'sealed-4', MINE: '1' } })
})

test('whoever signs out of a program’s own login is told that their terminal uses it, too', async () => {
  const dialog = <SignOutDialog adapterId="codex" agentName="Codex" accountId={null} onClose={() => {}} />
  await openTestWindow({ pages: { dashboard: () => dialog } })
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('in your own terminal uses the same login')
})
