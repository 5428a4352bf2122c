/*
 * Covers both outcomes of `readInstanceFlags`: a labelled instance in a real temporary repository,
 * and an empty environment without a checkout.
 */
import { expect, test } from 'vitest'
import { createRepository } from '#test/kit/repositories.ts'
import { readInstanceFlags } from './instance-flags.ts'

test('a development instance names its checkout, and an installed application has no flag', async () => {
  using checkout = await createRepository({ 'README.md': 'Hello' })
  expect(await readInstanceFlags({ ORVANE_DEV_INSTANCE: 'Doors', ORVANE_E2E: '1' }, checkout.path)).toMatchObject({
    fromCheckout: true,
    e2e: true,
    devInstance: { label: 'Doors', branch: 'main', commit: expect.stringMatching(/^[0-9a-f]{40}$/) as string },
  })
  // `toEqual` compares the whole object, so a `devInstance` that holds a value would fail here.
  expect(await readInstanceFlags({}, null)).toEqual({ fromCheckout: false, e2e: false })
})
