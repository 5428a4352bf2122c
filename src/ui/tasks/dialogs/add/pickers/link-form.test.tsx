import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { LaunchLink } from '#common/tasks/launch.ts'
import { PickChangesContext, usePickChangeRegistry } from '#ui/providers/add-dialog/pick-changes.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { CollectTarget } from '../dialog-input.ts'
import { LinkForm } from './link-form.tsx'

test('a dialog that closes adds the addresses that were typed, and names what is none', async () => {
  const onAddLinks = vi.fn<(links: readonly LaunchLink[]) => void>()
  const announcer = { isUp: () => true, landed() {}, failed() {} }
  function AddDialog() {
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
  expect(onAddLinks.mock.calls).toEqual([[[expect.objectContaining({ url: 'https://a.dev/plan' })]]])
  await expect.element(page.getByText('“nowhere” is no web address')).toBeVisible()
})
