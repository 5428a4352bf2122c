/*
 * Runs the link form in a real browser window, in both of its modes. The first test closes a
 * dialog around a form that collects links for the composer; the second lets a request to the back
 * end fail while more is being typed.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { LaunchLink } from '#common/tasks/launch.ts'
import { PickChangesContext, usePickChangeRegistry } from '#ui/providers/add-dialog/pick-changes.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { CollectTarget } from '../dialog-input.ts'
import { LinkForm } from './link-form.tsx'

test('a dialog that closes adds the addresses that were typed, and names what is none', async () => {
  const onAddLinks = vi.fn<(links: readonly LaunchLink[]) => void>()
  const announcer = { isUp: () => true, landed() {}, failed() {} }
  function AddDialog() {
    // Stands in for the dialog: the form registers itself through the context, and `applyAll` runs
    // what it registered.
    const { registry, applyAll } = usePickChangeRegistry()
    return (
      <PickChangesContext value={registry}>
        <LinkForm
          kind="link"
          target={{ mode: 'collect', collect: { onAddLinks } as Partial<CollectTarget> as CollectTarget }}
          announcer={announcer}
        />
        <button type="button" onClick={applyAll}>
          Save and close
        </button>
      </PickChangesContext>
    )
  }
  await openTestWindow({ pages: { dashboard: AddDialog } })
  await page.getByRole('textbox').fill('https://a.dev/plan nowhere')
  await page.getByRole('button', { name: 'Save and close' }).click()
  // One call, with one list, that holds one link: the word that is no address is not passed on.
  expect(onAddLinks.mock.calls).toEqual([[[expect.objectContaining({ url: 'https://a.dev/plan' })]]])
  await expect.element(page.getByText('“nowhere” is no web address')).toBeVisible()
})

test('the next address can be typed while the first is being added, and one that failed comes back before it', async () => {
  // Held open by the test, so that the request is still running while the second address is typed.
  const adding = Promise.withResolvers<never>()
  await openTestWindow({
    pages: {
      dashboard: () => (
        <LinkForm
          kind="link"
          target={{ mode: 'task', taskId: 't' }}
          announcer={{ isUp: () => true, landed() {}, failed() {} }}
        />
      ),
    },
    client: { app: { addTaskLink: () => adding.promise } },
  })
  const field = page.getByRole('textbox')
  await field.fill('https://a.dev/1')
  await userEvent.keyboard('{Enter}')
  await field.fill('https://a.dev/2')
  // Rejected only now: had the first address come back earlier, `fill` would have replaced it.
  adding.reject(new Error('The host is away'))
  await expect.element(page.getByText('The host is away')).toBeVisible()
  // The failed address is put before the one typed since, with a space between them.
  await expect.element(field).toHaveValue('https://a.dev/1 https://a.dev/2')
})
