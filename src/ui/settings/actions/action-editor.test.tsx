/*
 * Checks in a browser that an open editor merges its own unsaved edit with a change that arrives
 * from outside. A small host component keeps the action in state, so a button can swap it while
 * the editor stays mounted. The saved payload must then hold both changes.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SubpageContext, type SubpagePlacement } from '#ui/components/settings/subpage.tsx'
import { ActionEditor } from './action-editor.tsx'

/**
 * Stands in for the surrounding settings page, with callbacks that do nothing.
 */
const placement = { introSlot: null, unsavedConfirm: null, onSubpageChange() {}, nameSubpage() {} } as unknown
/**
 * The common starting point from which both edits depart.
 */
const review: PromptPreset = { id: 'a', title: 'Review', content: 'Read it.', targets: ['task'], agentConfig: {} }

test('an action that is changed in two windows keeps what each of them changed', async () => {
  const saveAction = vi.fn<BackendClient['app']['saveAction']>(async () => ({ changes: [] }))
  function Editor() {
    const [action, setAction] = useState(review)
    // Changes the title and appends to the prompt, while the editor's own edit goes in front, so
    // the two don't overlap.
    const saveElsewhere = () => setAction({ ...review, title: 'Look again', content: 'Read it. Run the tests.' })
    return (
      <SubpageContext value={placement as SubpagePlacement}>
        <button onClick={saveElsewhere}>Save elsewhere</button>
        <ActionEditor action={action} isChanged={false} onClose={() => {}} />
      </SubpageContext>
    )
  }
  await openTestWindow({
    pages: { dashboard: Editor },
    client: {
      app: { saveAction },
      agent: { listAdapters: async () => [], listAgentAccounts: async () => [] } as never,
    },
  })
  // The local edit has to come first: the outside change must meet a field that is already
  // altered.
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Slowly: Read it.')
  await page.getByRole('button', { name: 'Save elsewhere' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  // Saving may reach the client some time after the click, so the test waits for the call.
  await vi.waitFor(() => expect(saveAction).toHaveBeenCalled())
  const content = 'Slowly: Read it. Run the tests.'
  // The title comes from outside because it wasn't touched here; the prompt has "Slowly: " from
  // the editor and " Run the tests." from outside.
  expect(saveAction.mock.calls[0]![0]).toMatchObject({ title: 'Look again', content })
})
