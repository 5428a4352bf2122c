/*
 * Checks that the switch for automatic task names is disabled, with the reason beside it, as long
 * as no language model is configured.
 */
import { expect, test } from 'vitest'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TaskNamingControl } from './task-naming.tsx'

// An isDisabled of null means that the attribute is absent, and note is how often the hint
// appears.
test.each([
  { configured: true, isDisabled: null, note: 0 },
  { configured: false, isDisabled: 'true', note: 1 },
])('names wait for a model, and the switch says so: %j', async ({ configured, isDisabled, note }) => {
  const { screen } = await openTestWindow({
    pages: { dashboard: TaskNamingControl },
    client: { app: { getModelStatus: async () => ({ configured, hasKey: false }) } },
  })
  const control = screen.getByRole('switch', { name: 'Name new tasks automatically' })
  // The model status arrives after the first render, until which the switch isn't disabled, so the
  // attribute is polled.
  await expect.poll(() => control.element().getAttribute('aria-disabled')).toBe(isDisabled)
  expect(screen.getByText('Set a language model under “Agent tools” first.').elements()).toHaveLength(note)
})
